/** A story in words: its script, and its captions as a file and on the picture. */
import { type Story, secondsOf, withClips } from './story.ts'

const UNTITLED = 'Story video'
const CAPTION_LINE = 42

export function buildStoryScript({ title, scenes }: Pick<Story, 'title' | 'scenes'>): string {
  const sections = scenes.flatMap(({ heading, narration, visual_prompt, seconds }, index) => [
    `## Scene ${index + 1}: ${heading}`,
    `Narration: ${narration}`,
    `Visual: ${visual_prompt}`,
    `Duration: ${seconds}s`,
  ])
  return `${[`# ${title || UNTITLED}`, ...sections].join('\n\n')}\n`
}

/** SubRip captions for the joined video; for the whole script while no scene has a clip. */
export function buildStorySrt(story: Pick<Story, 'scenes'>): string {
  const filmed = withClips(story)
  let end = 0
  const cues = (filmed.length ? filmed : story.scenes).map((scene, index) => {
    const start = end
    end += secondsOf(scene)
    return `${index + 1}\n${formatSrtTime(start)} --> ${formatSrtTime(end)}\n${scene.narration}\n`
  })
  return cues.join('\n')
}

/** "00:01:02,500" */
const formatSrtTime = (seconds: number) =>
  new Date(Math.round(seconds * 1000)).toISOString().replace(/^.*T(.*)\.(\d+)Z$/, '$1,$2')

/** A word that is longer than a line stands alone. */
export function captionLines(text: string): string[] {
  const lines: string[] = []
  for (const word of text.match(/\S+/g) ?? []) {
    const longer = `${lines.at(-1)} ${word}`
    if (lines.length && longer.length <= CAPTION_LINE) lines[lines.length - 1] = longer
    else lines.push(word)
  }
  return lines
}

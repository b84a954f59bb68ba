import {
  ASPECTS,
  aspectIn,
  ENGINES,
  keyIn,
  kindOf,
  STYLES,
  type Style,
  usualAspect,
} from '../../common/media/formats.ts'
import { TARGETS } from '../../common/stories/story.ts'
import { countNoun, cutEnd } from '../../common/text.ts'
import type { Tool, ToolContext } from '../../common/tools.ts'
import { startMedia } from '../media/chat-requests.ts'
import { editMedia } from '../media/edits.ts'
import { isImageFile } from '../uploads/uploads.ts'
import { fields, flag, ofGroup, optionalText, text, textArgument, whole } from './arguments.ts'
import { attachedId, filesOfChat } from './attached-file.ts'

const LABEL_LENGTH = 50
const EDIT_TIME = 15 * 60_000
const MOST_PICTURES = 10

const USUAL_EDGE = { photo: 1350, video: 1920 }
const WAITS = { photo: 'about 20 seconds', video: 'about 3 to 5 minutes' }

/** What models write in place of our looks, such as "cartoon". A drawing that looks real is drawn. */
const LOOKS: [RegExp, Style][] = [
  [/3d|cgi|render/i, 'cgi'],
  [/2d|anim(?:e|at)|cartoon|comic|draw|sketch|illustrat|paint|watercolou?r/i, 'animated'],
  [/photo|real/i, 'photoreal'],
]

const brief = (words: unknown) => cutEnd(optionalText(words), LABEL_LENGTH)

const makeMedia: Tool = {
  name: 'make_media',
  risk: 'read',
  description:
    "Make an AI photo (FLUX.2) or a short AI video with sound (LTX-2) on the user's GPU PC and post it in this chat. Give a plain description; Crouton writes the final prompt. Engine qwen uses Qwen-Image for photos where it is installed, and otherwise answers unavailable. Photos take about 20 seconds, videos about 3 to 5 minutes. Returns at once; the result shows up in the chat. It does not make sexual images or images of real, named people.",
  parameters: fields(['kind', 'description'], {
    kind: { type: 'string', enum: ['photo', 'video'] },
    description: text('What it should show, in plain words'),
    style: {
      type: 'string',
      enum: Object.keys(STYLES),
      description: 'photoreal (default), animated (2D look) or cgi (3D look)',
    },
    aspect: {
      type: 'string',
      enum: Object.keys(ASPECTS),
      description: 'Default: portrait 4:5 for photos, vertical 9:16 for videos',
    },
    long_edge: {
      type: 'number',
      description: '512 to 2560. Default: photos 1350, videos 1920. Videos over 1920 last at most 5 seconds',
    },
    seconds: { type: 'number', description: 'Videos: 3 to 10, default 5' },
    engine: { type: 'string', enum: Object.keys(ENGINES), description: 'Default flux' },
  }),
  label: ({ kind, description }) => `Make a ${kindOf(kind)}: ${brief(description)}`,
  async run(args, { app, chatId }) {
    const kind = kindOf(args.kind)
    // What the model leaves open, the Media settings say; their shape only if it was chosen for this kind.
    const chosen = app.store.settings.mediaDefaults ?? {}
    const shape = chosen.kind === kind ? chosen : {}
    const description = textArgument(args, 'description')
    const wanted = optionalText(args.style)
    const style = keyIn(STYLES, wanted.toLowerCase())
    const { engine, pc, ...made } = await startMedia(app, {
      chatId,
      kind,
      // "Watercolour" is more than the look that comes nearest.
      description: style || !wanted ? description : `${description}, ${wanted}`,
      style: style ?? LOOKS.find(([words]) => words.test(wanted))?.[1] ?? chosen.style,
      engine: args.engine || chosen.engine,
      seconds: args.seconds || chosen.seconds,
      aspect: aspectIn(args.aspect) || shape.aspect || usualAspect(kind),
      longEdge: args.long_edge || shape.longEdge || USUAL_EDGE[kind],
    })
    const length = kind === 'video' ? `, ${made.seconds} seconds` : ''
    const look = `${STYLES[made.style]}, ${made.width} × ${made.height}${length}`
    return `Started: ${kind} with ${ENGINES[engine]} on ${pc}. It is made as: ${look}. Only if the user named another shape or length, call it again with aspect ("16:9") or seconds (3 to 10). It will appear in this chat by itself when it's ready (${WAITS[kind]}). Tell the user that in one short sentence; don't wait for it.`
  },
}

const editImage: Tool = {
  name: 'edit_image',
  risk: 'read',
  description:
    'Edit an image that is already in this chat (an attached photo or an earlier AI image): give its source_file_id, the instruction of what should change, and in keep what must stay the same. Returns 4 edited variations in this chat, each saved as a new ai- file; the source image is untouched. Runs on the media PC for free. Blocked instructions get a plain refusal and never reach the PC.',
  parameters: fields(['source_file_id', 'instruction'], {
    source_file_id: text("The image's file id (f_…) from the chat"),
    instruction: text('What should change'),
    keep: text('What must stay identical'),
    variations: whole('1 to 4, default 4'),
    strength: {
      type: 'string',
      enum: ['subtle', 'strong'],
      description: 'subtle (default) keeps more of the source image; strong changes more',
    },
    aspect: { type: 'string', enum: Object.keys(ASPECTS) },
  }),
  label: ({ instruction }) => `Edit image: ${brief(instruction)}`,
  timeoutMs: EDIT_TIME,
  async run(args, ctx) {
    const { app, chatId, owner } = ctx
    const { source_file_id, keep, variations, strength, aspect } = args
    const sourceFileId = attachedId(optionalText(source_file_id), ctx)
    if (!app.store.fileMeta(sourceFileId)) tellPictures(ctx)
    const outcome = await editMedia(app, {
      chatId,
      owner,
      sourceFileId,
      strength: optionalText(strength) || 'subtle',
      instruction: textArgument(args, 'instruction'),
      keep,
      variations,
      aspect,
    })
    if (!outcome.ok) return outcome.message
    const { fileIds, parentFileId, prompt } = outcome
    return `Edited the image: ${countNoun(fileIds.length, 'variation')} saved as ${fileIds.join(', ')} (parent ${parentFileId}, original untouched) and posted in this chat. Prompt: ${prompt}`
  },
}

/** A model that has guessed learns the ids, and the person reads nothing of it. */
function tellPictures(ctx: ToolContext): void {
  const files = filesOfChat(ctx).map(({ id }) => ctx.app.store.fileMeta(id))
  const lines = files.flatMap((file) => (file && isImageFile(file) ? `- ${file.id} "${file.name}"` : []))
  if (!lines.length) return
  throw new Error(
    `Give the file id of a picture. Those of this chat, the newest first:\n${lines.slice(0, MOST_PICTURES).join('\n')}`,
  )
}

const makeStory: Tool = {
  name: 'make_story',
  risk: 'read',
  description:
    "Turn an idea, a chat answer or a report into a short story video. Crouton writes the script and scene list, each scene is made as a video clip in parallel with one locked look, the owner's cloned voice narrates it scene by scene, and the interface assembles the clips into one captioned video posted in this chat. Any single scene can be remade without redoing the rest. Use it when the user asks for a story video, a narrated video, or to make something a video. At most 10 scenes of 3 to 10 seconds.",
  parameters: fields([], {
    topic: text('The idea'),
    source_text: text('The full text to narrate, a report or an answer; used instead of the topic'),
    from_chat: flag('Use the last answer of this chat'),
    target_seconds: whole(`${TARGETS.join(', ')}; default 60`),
    voice: {
      type: 'string',
      enum: ['myvoice', 'silent'],
      description: "Default myvoice, the owner's cloned voice",
    },
    captions: flag('Default true'),
  }),
  label: ({ topic, source_text }) =>
    `Make story video: ${optionalText(topic || source_text || 'from this chat').slice(0, LABEL_LENGTH)}`,
  async run(args, { app, chatId, owner }) {
    const { id, title, ...story } = app.stories.createStory({
      topic: optionalText(args.topic),
      sourceText: optionalText(args.source_text),
      fromChat: args.from_chat === true,
      targetSeconds: args.target_seconds,
      voice: args.voice,
      captions: args.captions !== false,
      chatId,
      owner,
    })
    const voice = story.voice === 'silent' ? 'no voice' : "narration in the owner's voice"
    const captions = story.captions ? 'captions' : 'no captions'
    return `Started story video "${title}" (${id}) of about ${story.targetSeconds} seconds. It will appear in this chat by itself with a storyboard, ${voice} and ${captions}. Tell the user that in one short sentence; don't wait for it.`
  },
}

export const mediaTools = ofGroup('pc', [makeMedia, editImage, makeStory])

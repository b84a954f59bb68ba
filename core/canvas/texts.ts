/** A board in words: for the model, and as a document. */
import type { ChatCanvas, ChatCanvasCard } from '../../common/canvas.ts'
import { dayAndTime } from '../../common/schedules/zones.ts'
import { oneLine, truncate } from '../../common/text.ts'

/** Characters of pinned cards in the system prompt. */
const CANVAS_MAX_CONTEXT = 40_000
const EXPORTED_VERSIONS = 10
const EXPORTED_VERSION_LENGTH = 120

export const headingOf = ({ title, type, pinned }: ChatCanvasCard) =>
  `${title} (${type})${pinned ? ' [pinned]' : ''}`

export function pinnedCardsBlock({ contextEnabled, cards }: ChatCanvas): string {
  if (!contextEnabled) return ''
  const entries: string[] = []
  let length = 0
  for (const { title, type, body } of cards.filter(({ pinned }) => pinned)) {
    const entry = `- ${title} (${type}): ${body}`
    length += entry.length
    if (length > CANVAS_MAX_CONTEXT) break
    entries.push(entry)
  }
  const text = truncate(entries.join('\n\n'), CANVAS_MAX_CONTEXT)
  return text && `\n\n## Canvas board context (pinned cards from this chat)\n${text}`
}

/** `timezone`: whose clock tells the times; without it, this PC's. */
export function boardMarkdown({ cards }: ChatCanvas, chatTitle?: string, timezone?: unknown): string {
  const timeOf = (at: number) => dayAndTime(at, timezone)
  const paragraphs = [
    `# ${chatTitle || 'Canvas'} — Canvas board`,
    `Exported from Brennic AI, ${timeOf(Date.now())}`,
    ...(cards.length ? cards.flatMap((card) => paragraphsOf(card, timeOf)) : ['_No cards yet._']),
  ]
  return `${paragraphs.join('\n\n')}\n`
}

function paragraphsOf(card: ChatCanvasCard, timeOf: (at: number) => string): string[] {
  const { sourceMessageId, sourceAt, attachments, links, versions } = card
  const linkLines = links.map(({ to, label }) => `- ${label || to} -> ${to}`)
  const history = versions
    .slice(-EXPORTED_VERSIONS)
    .map(({ at, body }) => `- ${timeOf(at)}: ${truncate(oneLine(body), EXPORTED_VERSION_LENGTH)}`)
  return [
    `## ${headingOf(card)}`,
    !!sourceMessageId && `Source message: ${sourceMessageId}${sourceAt ? ` at ${timeOf(sourceAt)}` : ''}`,
    attachments.length > 0 && `Attachments: ${attachments.map(({ name }) => name).join(', ')}`,
    card.body,
    links.length > 0 && ['Links:', ...linkLines].join('\n'),
    versions.length > 1 && ['History:', ...history].join('\n'),
  ].filter((paragraph) => paragraph !== false)
}

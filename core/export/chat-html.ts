import type { Attachment, ToolPart } from '../../common/chats/messages.ts'
import { escapeHtml } from '../../common/html.ts'
import { plainLine } from '../../common/markdown.ts'
import type { MediaPart } from '../../common/media/messages.ts'
import { dayAndTime } from '../../common/schedules/zones.ts'
import { cutEnd } from '../../common/text.ts'
import type { EmbeddedFiles, ExportedFile } from './embed.ts'
import { type ExportedMessage, modelName, sizeText, tokensOf, toolResult } from './exported-message.ts'
import { renderMarkdownToHtml } from './markdown-html.ts'
import { type ExportSettings, isoTime } from './options.ts'
import { PRINT_STYLE } from './print-style.ts'

/** Characters of a question in the contents. */
const MAX_QUESTION = 80

const anchor = (index: number) => `msg-${index}`

export function chatHtml(
  title: string,
  messages: ExportedMessage[],
  sections: string[],
  footer: string,
  { meta, exportedOn }: ExportSettings,
): string {
  return `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${PRINT_STYLE}</style>
</head>
<body>
<header>
<h1>${escapeHtml(title)}</h1>
<p>Exported from Brennic AI${meta ? ` on ${escapeHtml(exportedOn)}` : ''}</p>
</header>
${contentsOf(messages)}<main>
${sections.join('\n')}
</main>
${footer}</body>
</html>
`
}

/** What was asked, where there is more than one question to find. */
function contentsOf(messages: ExportedMessage[]): string {
  const questions = messages.flatMap(({ isUser, heading, text }, index) => {
    const words = cutEnd(plainLine(text), MAX_QUESTION) || `${heading} ${index + 1}`
    return isUser ? `<li><a href="#${anchor(index)}">${escapeHtml(words)}</a></li>` : []
  })
  if (questions.length < 2) return ''
  return `<nav class="toc">\n<h2>Contents</h2>\n<ol>\n${questions.join('\n')}\n</ol>\n</nav>\n`
}

/** `counts` are the closing words: how much there is, and what is missing. */
export function htmlFooter(
  counts: string[],
  { omitted }: EmbeddedFiles,
  { exportedOn, redaction }: ExportSettings,
) {
  const line = [`Exported from Brennic AI on ${exportedOn}`, ...counts].map(escapeHtml).join(' · ')
  const missing = omitted.map(({ name, reason }) => escapeHtml(`${name} (${reason})`)).join('; ')
  const hidden = redaction.summary
  return `<footer>\n<p>${line}</p>\n${missing && `<p>Omitted: ${missing}</p>\n`}${hidden && `<p>Hidden: ${hidden}</p>\n`}</footer>\n`
}

export async function messageHtml(
  exported: ExportedMessage,
  index: number,
  settings: ExportSettings,
  files: EmbeddedFiles,
): Promise<string> {
  const { message, isUser, heading, text, sources, attachments, parts, error } = exported
  const { meta, tools, timezone } = settings
  const iso = meta && isoTime(message.createdAt)
  const time = iso && ` <time datetime="${iso}">${escapeHtml(dayAndTime(iso, timezone))}</time>`
  const blocks = [`<h2>${escapeHtml(heading)}${time || ''}</h2>`]
  if (meta && exported.model?.id) blocks.push(modelLine(exported, modelName(exported.model.id, settings)))
  if (text) blocks.push(renderMarkdownToHtml(text))
  if (sources.length) blocks.push(list('sources', sources.map(escapeHtml)))
  if (attachments.length) {
    const items: string[] = []
    for (const file of attachments) items.push(await attachmentHtml(file, settings, files))
    blocks.push(list('attachments', items))
  }
  for (const part of parts) {
    if (part.type === 'tool' && tools) blocks.push(toolHtml(part, settings))
    if (part.type === 'media') blocks.push(await mediaHtml(part, settings, files))
  }
  if (error) blocks.push(`<p class="error">${escapeHtml(error)}</p>`)
  const kind = isUser ? 'user' : 'assistant'
  return `<section class="message ${kind}" id="${anchor(index)}">\n${blocks.filter(Boolean).join('\n')}\n</section>`
}

const list = (name: string, items: string[]) =>
  `<ul class="${name}">\n${items.map((item) => `<li>${item}</li>`).join('\n')}\n</ul>`

function modelLine(exported: ExportedMessage, model: string): string {
  const tokens = exported.usage ? ` · ${tokensOf(exported)} tokens` : ''
  return `<p class="model">Model: ${escapeHtml(model)}${tokens}</p>`
}

const figure = (shown: string, caption: string) =>
  `<figure>${shown}<figcaption>${caption}</figcaption></figure>`

async function attachmentHtml(file: Attachment, settings: ExportSettings, files: EmbeddedFiles) {
  const name = escapeHtml(settings.hide(file.name || file.id || 'attachment'))
  const label = file.size == null ? name : `${name} (${sizeText(file.size)})`
  const isImage = file.kind ? file.kind === 'image' : file.mime?.startsWith('image/')
  const embedded = settings.attachments && isImage && file.id ? await files.embed(file) : undefined
  return embedded ? figure(`<img src="${dataAddress(embedded)}" alt="${name}">`, label) : label
}

function toolHtml(part: ToolPart, settings: ExportSettings): string {
  const name = escapeHtml(settings.hide(part.name))
  const result = toolResult(part, settings)
  const output = result ? `\n<pre>${escapeHtml(result)}</pre>` : ''
  const status = escapeHtml(part.status)
  return `<div class="tool">\n<p><strong>Tool</strong> ${name} (${status})</p>${output}\n</div>`
}

async function mediaHtml({ file }: MediaPart, settings: ExportSettings, files: EmbeddedFiles) {
  if (!file?.id && !file?.name) return ''
  const name = escapeHtml(settings.hide(file.name || 'media'))
  const embedded = settings.attachments && file.id ? await files.embed(file as ExportedFile) : undefined
  if (!embedded) return `<p class="media-listed">${name}</p>`
  const src = `src="${dataAddress(embedded)}"`
  const is = (kind: string) => file.kind === kind || embedded.mime.startsWith(`${kind}/`)
  if (is('video')) return figure(`<video ${src} controls playsinline></video>`, name)
  if (is('audio')) return figure(`<audio ${src} controls></audio>`, name)
  return figure(`<img ${src} alt="${name}">`, name)
}

const dataAddress = ({ mime, data }: { mime: string; data: string }) =>
  `data:${escapeHtml(mime)};base64,${data}`

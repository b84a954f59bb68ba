import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { fileNameOf } from '../../../common/files.ts'
import { isInherited } from '../../../common/records.ts'
import { is } from '../../../common/shape.ts'
import { withTimeout } from '../../../common/time.ts'
import type { ChatExport } from '../../export/chat-export.ts'
import { saveToDownloads } from '../../export/downloads.ts'
import type { ChatExportOptions } from '../../export/options.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'
import { findChat } from './chats.ts'

const PRINT_MS = 60_000

interface ExportedFile {
  extension: string
  type: string
  content(made: ChatExport): string
}

const MARKDOWN: ExportedFile = {
  extension: '.md',
  type: 'text/markdown; charset=utf-8',
  content: ({ markdown }) => markdown,
}
const HTML: ExportedFile = {
  extension: '.html',
  type: 'text/html; charset=utf-8',
  content: ({ html }) => html,
}
const JSON_FILE: ExportedFile = {
  extension: '.json',
  type: 'application/json; charset=utf-8',
  content: ({ json }) => JSON.stringify(json, null, 2),
}

const FILES = new Map([
  ['html', HTML],
  ['json', JSON_FILE],
])
/** The switches take anything for an answer. */
const OPTIONS = { format: is.plain, exportedAt: is.plain, timezone: is.plain }

/** A format that we don't know is Markdown. A name that every object has, such as `constructor`, is no format. */
function formatOf(value: unknown): string {
  const format = String(value || 'md').toLowerCase()
  if (isInherited(format)) throw new StatusError(400, `"${format}" is not a format.`)
  return format
}

const fileOf = (format: string) => FILES.get(format) ?? MARKDOWN

export function registerExportRoutes({ host, open }: Routes, app: App): void {
  const exported = async (id: string, options: ChatExportOptions) =>
    (await import('../../export/chat-export.ts')).buildChatExport(findChat(app, id), app.store, options)

  open('GET', '/api/chats/:id/export', async ({ params, query }) => {
    const isOn = (name: string) => query.get(name) !== '0'
    const made = await exported(params.id, {
      tools: isOn('tools'),
      attachments: isOn('attachments'),
      meta: isOn('meta'),
      redact: isOn('redact'),
      timezone: query.get('timezone'),
    })
    const { type, content } = fileOf(formatOf(query.get('format')))
    return rawReply({ raw: content(made), type })
  })

  open('POST', '/api/chats/:id/export-pdf', OPTIONS, async ({ params, body }) => {
    const { html } = await exported(params.id, body)
    const pdf = await print(app, html)
    return rawReply(pdf ? { raw: pdf, type: 'application/pdf' } : { raw: html, type: HTML.type })
  })

  host('POST', '/api/chats/:id/export-file', OPTIONS, async ({ params, body }) => {
    const made = await exported(params.id, body)
    const format = formatOf(body.format)
    const pdf = format === 'pdf' ? await print(app, made.html) : undefined
    const fallback = format === 'pdf' && !pdf
    const file = format === 'pdf' ? HTML : fileOf(format)
    const path = await saveToDownloads(
      app,
      findChat(app, params.id).title ? fileNameOf(made.title, 'chat') : 'chat',
      pdf ? '.pdf' : file.extension,
      pdf ?? file.content(made),
    )
    return { path, format, ...(fallback && { fallback }), ...(made.hidden && { hidden: made.hidden }) }
  })
}

/** The desktop program numbers the pages that it prints; the page's own numbers are for browsers. */
const WITHOUT_NUMBERS = '<style>@page { @bottom-right { content: none } }</style>'

/** The page as a PDF. Without a printer, or when it fails, there is none and the page itself serves. */
async function print({ bridge }: App, html: string): Promise<Uint8Array | undefined> {
  try {
    return await withTimeout(
      bridge.printPdf!(html + WITHOUT_NUMBERS, { timeoutMs: PRINT_MS }),
      PRINT_MS,
      'Printing',
    )
  } catch {}
}

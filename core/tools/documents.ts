import {
  DOCUMENT_STUDIO,
  type DocumentIr,
  type DocumentSummary,
  KINDS,
  PREVIEW_ROWS,
} from '../../common/documents.ts'
import { extensionOf } from '../../common/files.ts'
import { maySee } from '../../common/owners.ts'
import type { ToolArgs, ToolContext, ToolDefinition, ToolResult } from '../../common/tools.ts'
import { postAtOnce } from '../chats/notes.ts'
import { forgetResults } from '../documents/edit.ts'
import { isKind, validateSpec } from '../documents/model.ts'
import { documentStructure } from '../documents/outline.ts'
import { uploadBytes } from '../uploads/uploads.ts'

const LABELS = new Map([
  ['xlsx', 'Make a spreadsheet'],
  ['pptx', 'Make a deck'],
])

export const documentTools: ToolDefinition[] = [
  {
    name: 'make_document',
    category: 'documents',
    risk: 'write',
    description:
      'Make a real Word (.docx), Excel (.xlsx) or Slides (.pptx) file from a JSON spec and post it in this chat as a finished, downloadable file with a preview. Emit the spec as JSON (never free-form file text): xlsx {sheets:[{name,rows:[[cell]]}]} where a cell is a value or {"v":value,"f":"=SUM(A1:A3)","numFmt":"#,##0.00"}; docx {doc:{sections:[{heading,paragraphs[]}]}}; pptx {slides:[{title,bullets[],notes}]}. Formulas are shown as entered and recalculate when opened in Excel. attachment_ids ground it in uploaded files; an uploaded .xlsx/.docx/.pptx is imported as a new document (texts, numbers and formulas; formats and pictures are not taken over).',
    parameters: {
      type: 'object',
      properties: {
        kind: { type: 'string', enum: KINDS },
        title: { type: 'string' },
        spec: { type: 'object', description: 'JSON spec (see description)' },
        attachment_ids: { type: 'array', items: { type: 'string' } },
      },
      required: ['kind', 'title', 'spec'],
    },
    label: ({ kind, title }) =>
      `${LABELS.get(kind) ?? 'Make a document'}: ${String(title ?? '').slice(0, 50)}`,
    async run(args, ctx) {
      const document = (await importAttachment(args, ctx)) ?? (await create(args, ctx))
      const { title, kind, version, summary } = document
      const text = `Made ${title} (${kind}, v${version}): ${summary}. It is in this chat as a downloadable file with a preview (formulas recalculate when opened in Excel).`
      return deliver(document, text, ctx)
    },
  },
  {
    name: 'edit_document',
    category: 'documents',
    risk: 'write',
    description:
      'Edit one exact spot in a Document Studio file (from make_document/read_document) and save a new version; the rest is untouched. ops: set_cell {sheet,cell:"B3",value} or {formula:"=SUM(...)"}, add_row {sheet,row:[...]}, replace_paragraph {index,text}, set_slide_title {index,title}, add_slide {title,bullets}, add_paragraph {text}, set_title {title}. Returns a one-line diff.',
    parameters: {
      type: 'object',
      properties: {
        document_id: { type: 'string' },
        instruction: { type: 'string' },
        ops: { type: 'array', items: { type: 'object' } },
      },
      required: ['document_id', 'ops'],
    },
    label: ({ document_id }) => `Edit document ${String(document_id ?? '').slice(0, 20)}`,
    async run({ document_id, instruction, ops }, ctx) {
      const { document, diff } = await ctx.app.documents.edit(document_id, {
        instruction,
        ops,
        owner: ctx.owner,
      })
      return deliver(document, `Edited ${document.title}: ${diff}. Now v${document.version}.`, ctx)
    },
  },
  {
    name: 'read_document',
    category: 'documents',
    risk: 'read',
    description:
      'Read the structure of a Document Studio file: sheet names and dimensions, slide titles, or section headings. Returns structure only, not a text dump, so large files stay cheap.',
    parameters: {
      type: 'object',
      properties: { document_id: { type: 'string' } },
      required: ['document_id'],
    },
    label: () => 'Read document structure',
    run: async ({ document_id }, { app, owner }) =>
      JSON.stringify(documentStructure((await app.documents.get(document_id, owner)).ir), null, 1),
  },
]

/** The first Office file among the attachments that is the caller's to use. */
async function importAttachment({ attachment_ids }: ToolArgs, { app, owner, signal }: ToolContext) {
  const { store } = app
  const file = [attachment_ids]
    .flat()
    .map((id) => store.fileMeta(id))
    .find((meta) => meta && maySee(meta, owner) && isKind(extensionOf(meta.name)))
  if (!file) return
  const buffer = await uploadBytes(store, file.id)
  return app.documents.importBuffer({ buffer, filename: file.name, owner }, signal)
}

function create({ kind, title, spec }: ToolArgs, { app, owner }: ToolContext) {
  const ir = validateSpec(kind, typeof spec === 'string' ? parseSpec(spec) : spec, title)
  // What a model gives as a formula's result is its guess, and would stand in the file as the total.
  forgetResults(ir)
  return app.documents.create({ kind, title, spec: ir, owner })
}

function parseSpec(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('spec must be JSON. Ask the model to emit the JSON spec, not free-form file text.')
  }
}

/** Models see neither the card nor `meta`: only the text can tell them the id that an edit needs. */
async function deliver(document: DocumentSummary, text: string, ctx: ToolContext): Promise<ToolResult> {
  try {
    await postCard(document, ctx)
  } catch (error) {
    console.error(`The card of document ${document.id} could not be posted:`, error)
  }
  return { text: `${text}\ndocument_id: ${document.id}`, meta: { documentId: document.id } }
}

async function postCard(summary: DocumentSummary, { app, chatId }: ToolContext): Promise<void> {
  if (!chatId) return
  // Another edit of the same step may have come after this one.
  const ir = await app.documents.contentOf(summary)
  const chat = app.store.getChat(chatId)
  if (!chat) return
  const document = { ...summary, file: app.store.fileMeta(summary.fileId) ?? null, ir: forPreview(ir) }
  postAtOnce(app, chat, [{ type: 'document', document }], { model: DOCUMENT_STUDIO, source: 'document' })
}

/** Each card is saved with its chat: it carries the sheet and rows that it shows, and one to tell of more. */
const forPreview = (ir: DocumentIr): DocumentIr => ({
  ...ir,
  sheets: ir.sheets.slice(0, 1).map(({ name, rows }) => ({ name, rows: rows.slice(0, PREVIEW_ROWS + 1) })),
})

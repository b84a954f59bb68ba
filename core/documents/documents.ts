import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import type { DocumentIr, DocumentSummary } from '../../common/documents.ts'
import { found, notFound } from '../../common/errors.ts'
import { fileNameOf } from '../../common/files.ts'
import { isId, uid } from '../../common/ids.ts'
import { Turns } from '../../common/limits.ts'
import { maySee, visible } from '../../common/owners.ts'
import { asText } from '../../common/text.ts'
import { readInWorker } from '../system/reader.ts'
import type { saveUpload } from '../uploads/uploads.ts'
import { applyOps } from './edit.ts'
import { validateSpec } from './model.ts'
import { summarizeIr } from './outline.ts'
import { OFFICE_IMPORT } from './reader-tasks.ts'
import { FOLDER, irOf, readRecord, recordBytes, type StoredDocument, writeRecord } from './record-file.ts'
import { MIME } from './write/package.ts'

declare module '../../common/app.ts' {
  interface App {
    documents: Documents
  }
}

type Owner = string | null | undefined

/** What a new version is made of. */
interface Change {
  ir: DocumentIr
  /** For the history. */
  note: string
  /** For whoever asked. */
  diff: string
}

const MAX_NOTE = 200

/** The Document Studio: Word, Excel and PowerPoint files with all their versions. Each version's file is an upload. */
export class Documents {
  #app: App
  /** Handed in, because uploads stand on this room: they have their text read here. */
  #saveUpload: typeof saveUpload
  #turns = new Turns()

  constructor(app: App, save: typeof saveUpload) {
    this.#app = app
    this.#saveUpload = save
  }

  /** The last changed first. */
  async list(owner?: Owner): Promise<DocumentSummary[]> {
    const summaries: DocumentSummary[] = []
    for (const name of await readdir(join(this.#app.store.dir, FOLDER)).catch(() => [])) {
      const record = name.endsWith('.json') && (await this.#read(name.slice(0, -'.json'.length)))
      if (record && maySee(record, owner)) summaries.push(summaryOf(record))
    }
    return summaries.sort((a, b) => b.updatedAt - a.updatedAt)
  }

  async get(id: unknown, owner?: Owner): Promise<StoredDocument> {
    return visible(await this.#read(id), owner)
  }

  /** The record with the content of all its versions, unparsed. */
  async json(id: string, owner?: Owner): Promise<Buffer> {
    await this.get(id, owner)
    return this.#turns.run(id, () => recordBytes(this.#app.store, id))
  }

  /** What the document held at that version. */
  async contentOf({ id, version }: DocumentSummary): Promise<DocumentIr> {
    return irOf((await this.get(id)).versions[version - 1])
  }

  async create(wish: { kind?: unknown; title?: unknown; spec?: unknown; owner?: Owner }) {
    return this.#begin(validateSpec(wish.kind, wish.spec, wish.title), 'created', wish.owner)
  }

  async importBuffer(file: { buffer: Uint8Array; filename: string; owner?: Owner }, signal?: AbortSignal) {
    const ir = await readInWorker(OFFICE_IMPORT, { bytes: file.buffer, filename: file.filename }, { signal })
    return this.#begin(ir, 'imported', file.owner)
  }

  edit(id: unknown, { instruction, ops, owner }: { instruction?: unknown; ops?: unknown; owner?: Owner }) {
    return this.#change(id, owner, (record) => {
      const { ir, diff } = applyOps(record.ir, ops)
      return { ir, diff, note: asText(instruction).slice(0, MAX_NOTE) || diff }
    })
  }

  /** An earlier version becomes the newest again; those in between stay. */
  restore(id: unknown, version: unknown, owner?: Owner) {
    return this.#change(id, owner, async ({ versions }) => {
      const old = found(versions.find((entry) => entry.version === Number(version)))
      return { ir: await irOf(old), note: `restored from v${old.version}`, diff: `restored v${old.version}` }
    })
  }

  /** Readers wait their turn too: Windows replaces no file that is open. */
  async #read(id: unknown): Promise<StoredDocument | undefined> {
    return isId(id) ? this.#turns.run(id, () => readRecord(this.#app.store, id)) : undefined
  }

  #begin(ir: DocumentIr, note: string, owner: Owner): Promise<DocumentSummary> {
    const { kind, title } = ir
    const at = Date.now()
    const facts = { id: uid('d_'), kind, title, owner: owner ?? null, createdAt: at, updatedAt: at }
    return this.#addVersion({ ...facts, currentVersion: 0, versions: [], ir }, ir, note)
  }

  /** One at a time for each document: every change starts from what the one before left. */
  async #change(id: unknown, owner: Owner, change: (record: StoredDocument) => Change | Promise<Change>) {
    if (!isId(id)) throw notFound()
    return this.#turns.run(id, async () => {
      const record = visible(await readRecord(this.#app.store, id), owner)
      const { ir, note, diff } = await change(record)
      return { document: await this.#addVersion(record, ir, note), diff }
    })
  }

  /** The record is written last, so that it never names a file that is not there. */
  async #addVersion(record: StoredDocument, ir: DocumentIr, note: string): Promise<DocumentSummary> {
    const { store, events } = this.#app
    const { renderDocument } = await import('./write/render.ts')
    const name = `${fileNameOf(ir.title, 'document')}.${ir.kind}`
    const file = await this.#saveUpload(store, name, MIME[ir.kind], await renderDocument(ir), record.owner)

    const version = record.currentVersion + 1
    const at = Date.now()
    Object.assign(record, { ir, title: ir.title, currentVersion: version, updatedAt: at })
    record.versions.push({ version, fileId: file.id, size: file.size, at, note, ir })
    await writeRecord(store, record)

    const summary = summaryOf(record)
    events.emit('document.updated', summary)
    return summary
  }
}

function summaryOf({ currentVersion, versions, ir, ...facts }: StoredDocument): DocumentSummary {
  const { fileId = '', size = 0 } = versions.at(-1) ?? {}
  return { ...facts, version: currentVersion, fileId, size, summary: summarizeIr(ir) }
}

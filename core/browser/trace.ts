import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_TRACE_ENTRIES, type TraceEntry } from '../../common/browser.ts'
import { Limiter } from '../../common/limits.ts'

const MAX_TRACE_BYTES = 25 * 1024 * 1024

interface TraceStep {
  tool: string
  label: string
  url: string
  title: string
  /** A JPEG. */
  image?: Buffer
  /** A step of a private chat: it stays in memory, and has no picture. */
  isPrivate?: boolean
}

/** What chats and agents did in each tab, step by step, with pictures: the panel plays it back. */
export class BrowserTraceStore {
  readonly #dir: string
  readonly #tabs = new Map<string, TraceEntry[]>()
  readonly #unwritten = new WeakSet<TraceEntry>()
  /** The disk is changed in the order in which things happened. */
  readonly #disk = new Limiter(1)

  constructor(dataDir: string) {
    this.#dir = join(dataDir, 'browser-traces')
    // No tab outlives the program, and new ones take the same ids.
    void this.#onDisk(() => rm(this.#dir, { recursive: true, force: true }))
  }

  list = (tabId: string): TraceEntry[] => [...(this.#tabs.get(tabId) ?? [])]

  async record(tabId: string, { image, isPrivate, ...step }: TraceStep): Promise<TraceEntry> {
    const entries = this.#tabs.getOrInsert(tabId, [])
    const id = String(Number(entries.at(-1)?.id ?? 0) + 1).padStart(4, '0')
    const bytes = isPrivate ? 0 : (image?.length ?? 0)
    const thumb = bytes ? `${id}.jpg` : null
    const entry = { id, at: Date.now(), ...step, hasThumb: !!thumb, thumb, bytes }
    entries.push(entry)
    if (isPrivate) this.#unwritten.add(entry)
    const dropped = dropOldest(entries)
    if (isPrivate && !dropped.length) return entry

    const folder = this.#folderOf(tabId)
    const index = JSON.stringify(
      entries.filter((entry) => !this.#unwritten.has(entry)),
      null,
      1,
    )
    await this.#onDisk(async () => {
      await mkdir(folder, { recursive: true })
      for (const { thumb } of dropped) if (thumb) await rm(join(folder, thumb), { force: true })
      if (thumb) await writeFile(join(folder, thumb), image!)
      await writeFile(join(folder, 'index.json'), index)
    })
    return entry
  }

  clear(tabId: string): Promise<void> {
    this.#tabs.delete(tabId)
    return this.#onDisk(() => rm(this.#folderOf(tabId), { recursive: true, force: true }))
  }

  /** Where the picture of a step lies, if it has one. */
  thumbPath(tabId: string, entryId: string): string | undefined {
    const thumb = this.#tabs.get(tabId)?.find(({ id }) => id === entryId)?.thumb
    return thumb ? join(this.#folderOf(tabId), thumb) : undefined
  }

  #folderOf = (tabId: string) => join(this.#dir, tabId.replace(/[^\w-]+/g, '_').slice(0, 64) || 'tab')

  /** A replay without its pictures is no reason for a step to fail. */
  #onDisk = (work: () => Promise<void>) => this.#disk.run(work).catch(() => {})
}

/** The newest entry stays, however large it is. */
function dropOldest(entries: TraceEntry[]): TraceEntry[] {
  const isTooMuch = () =>
    entries.length > MAX_TRACE_ENTRIES || entries.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_TRACE_BYTES
  const dropped: TraceEntry[] = []
  while (entries.length > 1 && isTooMuch()) dropped.push(entries.shift()!)
  return dropped
}

/** Where entries come from, and how the index can tell that it is behind. */

import { createReadStream, readFileSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { text as wholeText } from 'node:stream/consumers'
import type { App } from '../../common/app.ts'
import { isId } from '../../common/ids.ts'
import type { SearchType } from '../../common/search.ts'
import {
  agentEntries,
  chatEntries,
  fileEntries,
  MAX_RAW_TEXT,
  playbookEntry,
  projectEntry,
  type SearchEntry,
} from './entries.ts'

/** Changes whenever its source does. Null says nothing: such a source is read again each time. */
export type Stamp = number | string | null

/** One kind of source: a chat has many entries, and all playbooks are one source. */
interface SourceKind {
  ids(app: App): Set<string> | Map<string, unknown> | Promise<Set<string>>
  /** Undefined when there is no such source. */
  stamp(app: App, id: string): Stamp | undefined
  read(app: App, id: string): SearchEntry[] | Promise<SearchEntry[]>
  /** A look at all of them takes the disk, so it is done once; then the store's reports are trusted. */
  isReported?: boolean
}

export const SOURCES: Record<SearchType, SourceKind> = {
  chat: {
    ids: ({ store }) => store.index,
    // Streamed text changes a chat that is not written yet without changing its time.
    stamp: ({ store }, id) => (store.unsaved.has(id) ? null : store.index.get(id)?.updatedAt),
    read({ store }, id) {
      const chat = store.getChat(id)
      return chat ? chatEntries(chat) : []
    },
  },
  agent: {
    ids: ({ store }) => idsIn(store.agentsDir, '.json'),
    stamp: (app, id) => fileStamp(agentPath(app, id)),
    read: (app, id) => agentEntries(JSON.parse(readFileSync(agentPath(app, id), 'utf8'))),
    isReported: true,
  },
  file: {
    ids: ({ store }) => idsIn(store.filesDir, '.meta.json'),
    stamp: ({ store }, id) => fileStamp(`${store.filePath(id)}.meta.json`),
    async read({ store }, id) {
      const meta = store.fileMeta(id)
      if (!meta) return []
      const path = store.filePath(id)
      const text = await beginning(`${path}.txt`).catch(() => (meta.kind === 'text' ? beginning(path) : ''))
      return fileEntries(meta, text)
    },
    isReported: true,
  },
  playbook: listedIn(
    (app) => join(app.store.dir, 'playbooks.json'),
    ({ playbooks }) => playbooks.list(null).map(playbookEntry),
  ),
  // The host keeps the projects of all organisations.
  project: listedIn(
    (app) => join((app.host ?? app).store.dir, 'projects.json'),
    (app) =>
      (app.host ?? app).projects
        .list()
        .filter(({ org }) => !app.tenant || org === app.tenant.id)
        .map(projectEntry),
  ),
}

/** Whether such a thing is there until the person deletes it. Old agents leave by themselves. */
export const isKept = (type: SearchType): boolean => type !== 'agent'

function listedIn(path: (app: App) => string, read: SourceKind['read']): SourceKind {
  return { ids: () => new Set(['all']), stamp: (app) => fileStamp(path(app)), read }
}

const agentPath = ({ store }: App, id: string) => join(store.agentsDir, `${id}.json`)

async function idsIn(folder: string, ending: string): Promise<Set<string>> {
  const names = (await readdir(folder)).filter((name) => name.endsWith(ending))
  return new Set(names.map((name) => name.slice(0, -ending.length)).filter(isId))
}

function fileStamp(path: string): string | undefined {
  const info = statSync(path, { throwIfNoEntry: false })
  return info && `${info.mtimeMs} ${info.size} ${info.ino}`
}

const beginning = (path: string) => wholeText(createReadStream(path, { end: MAX_RAW_TEXT }))

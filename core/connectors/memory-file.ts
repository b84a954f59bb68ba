/** What the Memory server keeps lies in the data folder, however the connector was added. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { McpServerConfig } from '../../common/connectors.ts'
import { safeJson } from '../../common/json.ts'
import { isRecord, itemsOf } from '../../common/records.ts'
import { memoryFiles } from '../../scripts/memory-copies.mjs'
import { withKeys } from '../store/connector-keys.ts'
import { writeAtomic } from '../store/json.ts'
import type { Store } from '../store/store.ts'

const PACKAGE = /(^|=)@modelcontextprotocol\/server-memory(@|$)/
const VARIABLE = 'MEMORY_FILE_PATH'
const PROGRAM = join(import.meta.dirname, '..', '..')

const fileIn = (store: Store) => join(store.dir, 'connector-memory.jsonl')

/** Takes an entry with its keys. A file that the person has named stays theirs. */
export function withMemoryFile(store: Store, entry: McpServerConfig): McpServerConfig {
  if (!entry.args?.some((argument) => PACKAGE.test(argument))) return entry
  return { ...entry, env: { ...entry.env, [VARIABLE]: entry.env?.[VARIABLE] || fileIn(store) } }
}

/** Where there is no such file yet, it begins with what the server has kept in its package until now. */
export function bringMemory(store: Store, entry: McpServerConfig): void {
  const file = fileIn(store)
  if (withMemoryFile(store, withKeys(store, entry)).env?.[VARIABLE] !== file || existsSync(file)) return
  try {
    const graphs = memoryFiles(PROGRAM).map((copy) => readFileSync(copy, 'utf8'))
    if (graphs.length) writeAtomic(file, joined(graphs))
  } catch (error) {
    console.error('What the Memory connector was told before could not be brought over:', error)
  }
}

/** A new package began with an empty graph, so only together do they hold all that people told. */
function joined(graphs: string[]): string {
  const items = new Map<unknown, Record<string, unknown>>()
  for (const line of graphs.flatMap((graph) => graph.split('\n'))) {
    const item = safeJson<unknown>(line, null)
    // For one damaged line the server would refuse the whole file.
    if (!isRecord(item)) continue
    if (item.type !== 'entity') items.set(JSON.stringify(item), item)
    else {
      const known = itemsOf(items.get(item.name)?.observations)
      items.set(item.name, { ...item, observations: [...new Set([...known, ...itemsOf(item.observations)])] })
    }
  }
  return [...items.values()].map((item) => JSON.stringify(item)).join('\n')
}

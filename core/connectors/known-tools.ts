/**
 * What each server listed last time. Models are offered it while the connector connects, so that no answer has to
 * wait for that: only a call does.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Tool } from '@modelcontextprotocol/client'
import type { McpServerConfig } from '../../common/connectors.ts'
import { isRecord } from '../../common/records.ts'
import { is } from '../../common/shape.ts'
import { serverOf } from '../store/connector-trust.ts'
import { dataFile } from '../store/data-file.ts'
import { EACH } from '../store/form.ts'
import type { Store } from '../store/store.ts'

interface Known {
  /** Behind the same name there may be another server by now. */
  server: string
  tools: Tool[]
}

const schema = is.required(is.kind<object>('an object', isRecord))
const TOOL = { name: is.required(is.text), inputSchema: schema }
const FORM = { [EACH]: { server: is.required(is.text), tools: [TOOL] } }

export class KnownTools {
  readonly #store: Store
  #byId?: Record<string, Known>

  constructor(store: Store) {
    this.#store = store
  }

  get #file() {
    return dataFile<Record<string, Known>>(this.#store, 'connector-tools.json', FORM, () => ({}), {
      indent: 0,
    })
  }

  of(entry: McpServerConfig): Tool[] {
    this.#byId ??= this.#file.read()
    const known = Object.hasOwn(this.#byId, entry.id) ? this.#byId[entry.id] : undefined
    return known?.server === serverOf(entry) ? known.tools : []
  }

  keep(entry: McpServerConfig, tools: Tool[]): void {
    if (isDeepStrictEqual(this.of(entry), tools)) return
    const ids = new Set(this.#store.settings.mcpServers.map(({ id }) => id))
    const others = Object.entries(this.#byId!).filter(([id]) => ids.has(id))
    this.#byId = { ...Object.fromEntries(others), [entry.id]: { server: serverOf(entry), tools } }
    try {
      this.#file.write(this.#byId)
    } catch (error) {
      // The next start then waits for this connector.
      console.error('The tools of a connector could not be noted:', error)
    }
  }
}

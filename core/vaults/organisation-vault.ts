/** The organisation's vault, behind its connector. Which of the tools list and which read is told by their names. */
import type { App } from '../../common/app.ts'
import { BRAND_CONNECTOR_ID } from '../../common/connectors.ts'
import type { ToolArgs, ToolDefinition } from '../../common/tools.ts'
import type { Connection } from '../connectors/connection.ts'
import { extractValue, readListing, type VaultCandidate } from './vault-answers.ts'

const VAULT = /vault|secret|keys_|keys?\b/i
const LISTS = /list|search|index|names|catalog|all/i
const READS = /get|read|reveal|fetch|value|secret/i
const NAMES_ENTRY = /path|name|key|id|secret|slug/i
const SHOWS_VALUE = /reveal|include.?value|decrypt|show/i

/**
 * The tools are called without asking, with the names of real entries or with a reference that a model wrote:
 * neither `vault_delete_secret` nor `run_with_secret` may be one.
 */
const CHANGES = new Set(
  `add apply approve archive assign burn change clear copy create del delete deploy destroy disable drop edit
  enable erase exec execute expire flush forget generate grant import init inject insert install invalidate
  invoke issue lock logout migrate mint modify move new overwrite patch post prune publish purge push put
  refresh regenerate register reissue rekey remove rename renew replace reset restore revoke rm roll
  rollback rotate run save seal send set share shred sign store sync transfer trash uninstall unlock unseal
  unset unshare update upload upsert wipe write`.split(/\s+/),
)

const wordsOf = (name: string) =>
  name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^a-z]+/)

const requiredOf = ({ parameters }: ToolDefinition) => (parameters.required ?? []) as string[]

export class OrganisationVault {
  /** The server's names of all that it offers. */
  readonly offered: string[]
  /** Tools that say of themselves that they only read come first. */
  readonly tools: ToolDefinition[]
  readonly readTools: ToolDefinition[]
  readonly #connection: Connection

  /** The vault; nothing while its connector is not connected. */
  static of(app: App): OrganisationVault | undefined {
    const connection = app.mcp.conns.get(BRAND_CONNECTOR_ID)
    return connection?.status === 'connected' ? new OrganisationVault(connection) : undefined
  }

  private constructor(connection: Connection) {
    this.#connection = connection
    this.offered = connection.tools.map(({ mcpName }) => mcpName!)
    this.tools = connection.tools
      .filter(({ mcpName }) => VAULT.test(mcpName!) && !wordsOf(mcpName!).some((word) => CHANGES.has(word)))
      .sort((a, b) => Number(b.risk === 'read') - Number(a.risk === 'read'))
    this.readTools = this.tools.filter((tool) => READS.test(tool.mcpName!) && requiredOf(tool).length)
  }

  async list(): Promise<VaultCandidate[]> {
    const listings: VaultCandidate[][] = []
    for (const tool of this.tools) {
      if (!LISTS.test(tool.mcpName!) && requiredOf(tool).length) continue
      const text = (await this.#answer(tool, {})) ?? (await this.#answer(tool, { query: '' }))
      listings.push(readListing(text ?? ''))
    }
    return listings.flat()
  }

  /** The first value that one of the tools gives for the entry. */
  async read(entry: Omit<VaultCandidate, 'label'>, tools = this.readTools): Promise<string | undefined> {
    for (const tool of tools) {
      const value = extractValue((await this.#answer(tool, argsFor(tool, entry))) ?? '')
      if (value) return value
    }
  }

  /** A failure is passed over: the next tool may know. */
  #answer(tool: ToolDefinition, args: ToolArgs): Promise<string | undefined> {
    return this.#connection.call(tool.mcpName!, args).then(
      ({ text }) => text,
      () => undefined,
    )
  }
}

function argsFor(tool: ToolDefinition, { id, idField }: Omit<VaultCandidate, 'label'>): ToolArgs {
  const names = Object.keys(tool.parameters.properties ?? {})
  const required = requiredOf(tool)
  const switches = names.filter((name) => SHOWS_VALUE.test(name)).map((name) => [name, true])
  const target =
    names.find((name) => name === idField) ??
    [...required, ...names].find((name) => NAMES_ENTRY.test(name)) ??
    required[0]
  return Object.fromEntries([[target, id], ...switches])
}

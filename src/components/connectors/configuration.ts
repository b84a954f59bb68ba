import type { McpServerConfig } from '../../../common/connectors.ts'
import { isRecord, itemsOf, recordOf } from '../../../common/records.ts'
import { textOf } from '../../../common/text.ts'
import { connectorIdFromName, IS_PATH, readCommand, splitConnectorArgs } from './new-connector.ts'

/** Reads the configuration that a server's README gives for other programs, as far as a person has copied it. */

const DEPTH = 4
const COMMENT = /("(?:\\.|[^"\\])*")|\/\/[^\n]*|\/\*[\s\S]*?\*\//g
const TRAILING_COMMA = /("(?:\\.|[^"\\])*")|,(?=\s*([}\]]|$))/g
/** Stands for what the person has to give. */
const PLACEHOLDER =
  /(?<![a-z])your|path[\\/]+to[\\/]|<[^<>@]+>|(x{3}|\*{3}|\.{3}|…)$|^([\w-]+ )?(\$\{.*\}|\$[A-Z_]+)$/i

/** Asks for what a README has left to the person among a program's arguments, or in an address. */
export function askForOwn(text: string): string | undefined {
  const values = splitConnectorArgs(text).map((word) => word.replace(/^[\w-]+=/, ''))
  const left = values.find((value) => PLACEHOLDER.test(value))
  return left && `Put your own value in place of ${left}`
}

export const looksLikeConfiguration = (text: string): boolean => /^\s*(\{|"[\w-]+"\s*:)/.test(asJson(text))

/** Takes out what copying adds: the marks of a code block, blanks that are none, and quotes that a page has bent. */
function asJson(text: string): string {
  const plain = text.replace(/^\s*```\w*\s|```\s*$/g, '').replace(/[\u00a0\ufeff]/g, ' ')
  return plain.includes('"') ? plain : plain.replace(/[“”„]/g, '"')
}

/** The connectors that a text describes; none when it is no such text. */
export function configuredConnectors(text: string, taken: string[]): McpServerConfig[] {
  const ids = [...taken]
  return serversIn(parse(text), '', DEPTH).map(([name, server]) => {
    const entry = entryOf(name || packageIn(server) || 'Connector', server, ids)
    ids.push(entry.id)
    return entry
  })
}

function parse(text: string): unknown {
  if (!looksLikeConfiguration(text)) return
  const json = asJson(text).replace(COMMENT, '$1').replace(TRAILING_COMMA, '$1')
  // Often copied without the braces around it, or with those of the text around it.
  for (const whole of [json, `{${json}}`, `{${json.replace(/\}\s*$/, '')}}`]) {
    try {
      return JSON.parse(whole)
    } catch {}
  }
}

type Server = Record<string, unknown>

const addressIn = ({ url, serverUrl, httpUrl }: Server) => textOf(url || serverUrl || httpUrl)

/** Programs differ in what they write around the servers: `mcpServers`, `servers`, `mcp`. */
function serversIn(value: unknown, name: string, depth: number): [string, Server][] {
  if (!isRecord(value) || !depth) return []
  const isServer = textOf(value.command) || Array.isArray(value.command) || addressIn(value)
  if (isServer) return [[name, value]]
  return Object.entries(value).flatMap(([name, inner]) => serversIn(inner, name, depth - 1))
}

function packageIn({ args }: Server): string | undefined {
  const named = itemsOf(args).find((arg) => /^[@a-z]/i.test(String(arg)))
  return named ? String(named).replace(/^.*\//, '').replace(/@.*/, '') : undefined
}

function entryOf(name: string, server: Server, taken: string[]): McpServerConfig {
  const { command, args, env, headers, disabled } = server
  const start = { id: connectorIdFromName(name, taken), name, enabled: !disabled }
  const url = addressIn(server)
  if (url) return { ...start, type: 'http', url, ...given('headers', headers) }
  const [line, ...words] = [command, itemsOf(args)].flat().map(String)
  // Some write the whole line as the command. Which blanks of a path are its own, the core finds out.
  const program = IS_PATH.test(line) ? { command: line } : readCommand(line, '')
  return {
    ...start,
    type: 'stdio',
    command: program.command,
    args: [...(program.args ?? []), ...words],
    ...given('env', { ...program.env, ...recordOf(env) }),
  }
}

/** A value that is left to the person stays empty, and its field waits for it. */
function given(map: 'env' | 'headers', values: unknown) {
  const pairs = Object.entries(recordOf(values)).map(([name, value]) => {
    const text = String(value ?? '')
    return [name, PLACEHOLDER.test(text) ? '' : text]
  })
  return pairs.length ? { [map]: Object.fromEntries(pairs) as Record<string, string> } : {}
}

import type { ConnectorType, McpServerConfig } from '../../../common/connectors.ts'

/** An organisation's ids are cut to 40 characters; this leaves room for a number. */
const MAX_ID = 36

/** Two connectors of one id would share their keys, and be removed together. */
export function connectorIdFromName(name: string, taken: string[]): string {
  const words = name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
  const first = words.slice(0, MAX_ID).replace(/^-|-$/g, '') || `mcp-${Date.now()}`
  let id = first
  for (let number = 2; taken.includes(id); number++) id = `${first}-${number}`
  return id
}

/** Quotes hold words together. No shell reads them, so they are not passed on. */
export const splitConnectorArgs = (text: string): string[] =>
  argumentList(text) ??
  (text.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? []).map((run) =>
    run.replace(/^([^"']*)(["'])((?:(?!\2).)*)\2$/s, '$1$3'),
  )

/** Arguments as a configuration writes them: `["-y", "server"]`. */
function argumentList(text: string): string[] | undefined {
  if (!text.trim().startsWith('[')) return
  try {
    return JSON.parse(text.replace(/,\s*(\]?)\s*$/, '$1')).map(String)
  } catch {}
}

const isReadAs = (text: string, args: string[]) =>
  JSON.stringify(splitConnectorArgs(text)) === JSON.stringify(args)
const quoted = (arg: string) => (arg.includes('"') ? `'${arg}'` : `"${arg}"`)

/** Arguments as people type them, or as a list where their own quotes would tear them apart. */
export function joinConnectorArgs(args: string[], between = ' '): string {
  // Behind a variable, a comma or semicolon would separate it from the next.
  const isPlain = (arg: string) => isReadAs(arg, [arg]) && !/[,;]$/.test(arg)
  const text = args.map((arg) => (isPlain(arg) ? arg : quoted(arg))).join(between)
  return isReadAs(text, args) ? text : JSON.stringify(args)
}

const VARIABLE = /^([A-Za-z_][\w-]*)=(.*)$/s
/** A comma or semicolon behind a variable; those inside quotes belong to the value. */
const SEPARATOR = /("[^"]*"|'[^']*')|[,;](?=\s|$)/g

/** Reads `NAME=value`, one a line or with blanks between them. */
export function readVariables(text: string): Record<string, string> {
  const variables = splitConnectorArgs(text.replace(SEPARATOR, '$1')).map((word) => {
    const [, name, value] = VARIABLE.exec(word) ?? []
    if (!name) throw new Error('Write each variable as NAME=value. Put a value with blanks in quotes.')
    return [name, value]
  })
  return Object.fromEntries(variables)
}

export const IS_PATH = /^(~?[\\/]|[a-z]:\\)/i

/** A line from a README may be typed whole: `API_KEY=… npx -y server`. */
export function readCommand(line: string, args: string): Pick<McpServerConfig, 'command' | 'args' | 'env'> {
  const text = line.trim().replace(/^\$ /, '')
  const [program] = /^[a-z]:\\.*?\.(exe|cmd|bat)(?=\s|$)/i.exec(text) ?? []
  const given = splitConnectorArgs(args)
  if (program)
    return { command: program, args: [...splitConnectorArgs(text.slice(program.length)), ...given] }
  // The blanks of a path are its own when the arguments stand elsewhere.
  if (given.length && IS_PATH.test(text)) return { command: text, args: given }
  const words = splitConnectorArgs(text)
  const start = words.findIndex((word) => !VARIABLE.test(word))
  const [command = text, ...rest] = words.slice(Math.max(0, start))
  const env = Object.fromEntries(words.slice(0, start).map((word) => VARIABLE.exec(word)!.slice(1)))
  return { command, args: [...rest, ...given], ...(start > 0 && { env }) }
}

const ON_THIS_NETWORK = /^(localhost|\d+\.\d+\.\d+\.\d+|\[[\da-f:]+\])(?=[:/]|$)/i

/** People leave out how an address begins. */
export function readAddress(text: string): string {
  const address = text.trim()
  if (/^[a-z][\w+.-]*:\/\//i.test(address)) return address
  return `${ON_THIS_NETWORK.test(address) ? 'http' : 'https'}://${address}`
}

export const EMPTY_CONNECTOR = {
  name: '',
  type: 'http' as ConnectorType,
  url: '',
  command: '',
  args: '',
  variables: '',
}

/** The form as somebody would have typed this entry. */
export const formOf = ({ name, type, url = '', command, args = [], env = {} }: McpServerConfig) => ({
  name,
  type,
  url,
  command: command ? joinConnectorArgs([command]) : '',
  args: joinConnectorArgs(args),
  variables: joinConnectorArgs(
    Object.entries(env).map((variable) => variable.join('=')),
    '\n',
  ),
})

/** What the person has typed, as an entry of the settings. */
export function typedConnector(form: typeof EMPTY_CONNECTOR, taken: string[]): McpServerConfig {
  const { command, args, variables } = form
  const name = form.name.trim()
  const isAddress = form.type === 'http' || /^https?:\/\/\S+$/i.test(command.trim())
  const type = isAddress ? 'http' : 'stdio'
  const start = { id: connectorIdFromName(name, taken), name, type, enabled: true } as const
  if (isAddress) return { ...start, url: readAddress(form.type === 'http' ? form.url : command) }
  const program = readCommand(command, args)
  const env = { ...program.env, ...readVariables(variables) }
  return { ...start, ...program, ...(Object.keys(env).length && { env }) }
}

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

/** Double quotes hold words together. No shell reads them, so they are not passed on. */
export const splitConnectorArgs = (text: string): string[] =>
  (text.match(/(?:"[^"]*"|\S)+/g) ?? []).map((run) => run.replace(/^([^"]*)"([^"]*)"$/, '$1$2'))

export const joinConnectorArgs = (args: string[]): string =>
  args.map((arg) => (/\s|^$/.test(arg) ? `"${arg}"` : arg)).join(' ')

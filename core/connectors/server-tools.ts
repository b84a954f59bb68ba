import { createHash } from 'node:crypto'
import type { CallToolResult, ContentBlock, Tool } from '@modelcontextprotocol/client'
import { BRAND_CONNECTOR_ID } from '../../common/connectors.ts'
import { plainRows } from '../../common/plain-rows.ts'
import { cutEnd, lines, paragraphs } from '../../common/text.ts'
import type { ToolDefinition, ToolResult } from '../../common/tools.ts'
import type { Connection } from './connection.ts'

export const CALL_TIME = 600_000

const MAX_NAME = 64
const HASH = 6
const MAX_DESCRIPTION = 1024
const MAX_FAMILY = 300
const FOREIGN = /[^ -~]/

/** A server's tools as models know them. */
export function toolDefinitions(connection: Connection, tools: Tool[]): ToolDefinition[] {
  const { cfg, app } = connection
  const { id, name } = cfg
  const about = `Connector "${name}": ${tools.map((tool) => tool.name).join(', ')}`
  // "Memory" of the catalog would take the place of our own memory tools.
  const isTaken = app.tools.families.some((family) => family.name === id)
  const family = { name: isTaken ? `${id}-connector` : id, description: cutEnd(about, MAX_FAMILY) }
  const names = namesFor(id, tools)
  return tools.map((tool, index) => ({ ...toolDefinition(connection, tool, names[index]), family }))
}

/**
 * Providers take only Latin letters, digits, "_" and "-". A tool whose name is lost by that, or taken, gets a mark
 * of its real name: the person's "always allow" hangs on it, and must never hold for another tool.
 */
function namesFor(id: string, tools: Tool[]): string[] {
  const wanted = tools.map((tool) => `${id}__${tool.name}`)
  const plain = wanted.map((name) => name.replace(/[^\w-]/g, '_').slice(0, MAX_NAME))
  const counts = Map.groupBy(plain, (name) => name)
  return plain.map((name, index) => {
    const isTaken = counts.get(name)!.length > 1 && name !== wanted[index]
    if (!isTaken && !FOREIGN.test(tools[index].name)) return name
    const mark = createHash('sha256').update(tools[index].name).digest('hex').slice(0, HASH)
    return `${name.slice(0, MAX_NAME - HASH - 1)}_${mark}`
  })
}

function toolDefinition(connection: Connection, tool: Tool, offered: string): ToolDefinition {
  const { id, name } = connection.cfg
  // What is left of a name in a foreign script says nothing.
  const what = [FOREIGN.test(tool.name) && tool.name, tool.description].filter(Boolean).join(': ')
  return {
    name: offered,
    mcpName: tool.name,
    category: id === BRAND_CONNECTOR_ID ? 'daduv' : 'mcp',
    risk: tool.annotations?.readOnlyHint ? 'read' : 'remote',
    description: cutEnd(`[${name}] ${what || tool.name}`, MAX_DESCRIPTION),
    parameters: tool.inputSchema?.type === 'object' ? tool.inputSchema : { type: 'object', properties: {} },
    label(args) {
      const target = args.deviceId ?? args.device_id ?? args.host
      return `${name}: ${tool.title || tool.name}${target && typeof target !== 'object' ? ` → ${target}` : ''}`
    },
    // Whole: what is left out of a question is allowed unseen.
    summary: (args) => paragraphs(`${name} · ${tool.name}`, plainRows(args)),
    timeoutMs: CALL_TIME,
    run: (args, { signal }) => connection.call(tool.name, args, signal),
  }
}

/** Fails with the tool's own words when it answered an error. */
export function toolResult({ content = [], structuredContent, isError }: CallToolResult): ToolResult {
  const images = content.flatMap((item) =>
    item.type === 'image' ? [{ mime: item.mimeType, data: item.data }] : [],
  )
  const said = lines(...content.filter(({ type }) => type !== 'image').map(textOf))
  const isWhole = structuredContent === undefined || holds(said, structuredContent)
  const text = isWhole ? said : paragraphs(said, JSON.stringify(structuredContent, null, 1))
  if (isError) throw new Error(text || 'tool returned an error')
  return { text: text || (images.length ? '' : '(empty result)'), images }
}

function textOf(item: ContentBlock): string {
  if (item.type === 'text') return item.text
  // The data of a recording would fill a model's window, and say nothing to it.
  if (item.type === 'audio') return `[audio ${item.mimeType}]`
  if (item.type !== 'resource') return JSON.stringify(item)
  return ('text' in item.resource && item.resource.text) || `[resource ${item.resource.uri}]`
}

/**
 * Whether a text says all that the data hold, which is the rule: most servers write their data as text too, in
 * the same order. The text is read once, so a long one takes no longer than it must.
 */
function holds(text: string, data: unknown): boolean {
  let at = 0
  let isEscaped = /^\s*["{[]/.test(text)
  const isThere = (value: unknown): boolean => {
    if (typeof value === 'object' && value) return Object.values(value).every(isThere)
    const plain = String(value)
    const escaped = JSON.stringify(plain).slice(1, -1)
    const ways = plain === escaped ? [plain] : isEscaped ? [escaped, plain] : [plain, escaped]
    const way = ways.find((way) => text.includes(way, at))
    if (way === undefined) return false
    at = text.indexOf(way, at) + way.length
    if (ways.length > 1) isEscaped = way === escaped
    return true
  }
  return text !== '' && isThere(data)
}

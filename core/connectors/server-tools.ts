import type { CallToolResult, ContentBlock, Tool } from '@modelcontextprotocol/client'
import { BRAND_CONNECTOR_ID } from '../../common/connectors.ts'
import { truncate } from '../../common/text.ts'
import type { ToolDefinition, ToolResult } from '../../common/tools.ts'
import type { Connection } from './connection.ts'

export const CALL_TIME = 600_000

const MAX_NAME = 64
const MAX_DESCRIPTION = 1024
const MAX_SUMMARY = 1500
const MAX_RESULT = 150_000

/** A server's tool as models know it. */
export function toolDefinition(connection: Connection, tool: Tool): ToolDefinition {
  const { id, name } = connection.cfg
  return {
    name: `${id}__${tool.name}`.replace(/[^\w-]/g, '_').slice(0, MAX_NAME),
    mcpName: tool.name,
    category: id === BRAND_CONNECTOR_ID ? 'daduv' : 'mcp',
    risk: tool.annotations?.readOnlyHint ? 'read' : 'remote',
    description: `[${name}] ${tool.description || tool.name}`.slice(0, MAX_DESCRIPTION),
    parameters: tool.inputSchema?.type === 'object' ? tool.inputSchema : { type: 'object', properties: {} },
    label(args) {
      const target = args.deviceId ?? args.device_id ?? args.host
      return `${name}: ${tool.title || tool.name}${target && typeof target !== 'object' ? ` → ${target}` : ''}`
    },
    summary: (args) => `${name} · ${tool.name}\n\n${truncate(JSON.stringify(args, null, 1), MAX_SUMMARY)}`,
    timeoutMs: CALL_TIME,
    run: (args) => connection.call(tool.name, args),
  }
}

/** Fails with the tool's own words when it answered an error. */
export function toolResult({ content = [], structuredContent, isError }: CallToolResult): ToolResult {
  const images = content.flatMap((item) =>
    item.type === 'image' ? [{ mime: item.mimeType, data: item.data }] : [],
  )
  const texts = content.filter(({ type }) => type !== 'image').map(textOf)
  if (!texts.length && structuredContent) texts.push(JSON.stringify(structuredContent, null, 1))
  const text = truncate(texts.join('\n'), MAX_RESULT)
  if (isError) throw new Error(text || 'tool returned an error')
  return { text: text || '(empty result)', images }
}

function textOf(item: ContentBlock): string {
  if (item.type === 'text') return item.text
  // Its data would fill a model's window, and say nothing to it.
  if (item.type === 'audio') return `[audio ${item.mimeType}]`
  if (item.type !== 'resource') return JSON.stringify(item)
  return ('text' in item.resource && item.resource.text) || `[resource ${item.resource.uri}]`
}

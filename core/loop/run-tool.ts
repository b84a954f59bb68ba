import type { App } from '../../common/app.ts'
import type { CallerContext, ToolArgs, ToolDefinition, ToolResult } from '../../common/tools.ts'

/**
 * Runs a tool that no model called: a retry, a queued action, a direct request. It asks the person first
 * where the call needs that, and gives null when they say no. Nothing limits its time.
 */
export async function runTool(
  app: App,
  tool: ToolDefinition,
  args: ToolArgs,
  ctx: CallerContext,
  onAsking?: () => void,
): Promise<ToolResult | null> {
  const shown = tool.redactArgs?.(args) ?? args
  const risk = typeof tool.risk === 'function' ? tool.risk(shown) : tool.risk
  if (app.approvals.needed(tool.name, risk, ctx)) {
    onAsking?.()
    const decision = await app.approvals.request({
      tool: tool.name,
      risk,
      args: shown,
      summary: tool.summary?.(shown),
      ctx,
    })
    if (decision === 'deny') return null
  }
  const { signal } = new AbortController()
  const result = await tool.run(args, { ...ctx, app, signal, progress() {} })
  return typeof result === 'string' ? { text: result } : (result ?? { text: '' })
}

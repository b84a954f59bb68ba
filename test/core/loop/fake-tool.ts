import type { ToolDefinition } from '../../../common/tools.ts'

/** A tool that does what a test wants. */
export const fakeTool = (name: string, more: Partial<ToolDefinition> = {}): ToolDefinition => ({
  name,
  category: 'web',
  risk: 'read',
  description: `Does ${name}.`,
  parameters: { type: 'object', properties: {} },
  run: async () => `${name} is done`,
  ...more,
})

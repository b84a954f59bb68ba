import { SEARCH_TYPES } from '../../common/search.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { optionalText, textArgument, wholeArgument } from './arguments.ts'

const USUAL_RESULTS = 20

export const searchTools: ToolDefinition[] = [
  {
    name: 'search_everything',
    category: 'memory',
    risk: 'read',
    description:
      'Search every saved chat, agent report, uploaded file, playbook and project on this PC (offline, local index). Use it to find past work instead of re-asking.',
    parameters: {
      type: 'object',
      properties: {
        query: { type: 'string' },
        type: { type: 'string', enum: [...SEARCH_TYPES] },
        limit: { type: 'integer' },
      },
      required: ['query'],
    },
    label: ({ query }) => `Search everything: ${optionalText(query)}`,
    async run(args, { app, owner }) {
      const query = textArgument(args, 'query')
      const options = {
        type: optionalText(args.type),
        limit: wholeArgument(args.limit, 0) || USUAL_RESULTS,
        owner: app.tenant && owner,
      }
      const results = app.tenant && !owner ? [] : await app.search.search(query, options)
      const lines = results.map(({ type, title, snippet }) => `- [${type}] ${title} — ${snippet}`)
      return lines.join('\n') || `No results for "${query}".`
    },
  },
]

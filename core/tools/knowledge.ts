import { placeOf } from '../../common/knowledge.ts'
import { comparable } from '../../common/text.ts'
import { fields, ofGroup, optionalText, textArgument, textsOf, wholeArgument } from './arguments.ts'

const LABEL_LENGTH = 60

export const knowledgeTools = ofGroup('knowledge', [
  {
    name: 'knowledge_search',
    risk: 'read',
    description:
      "Search the user's enabled Libraries (local folders / uploaded files) for the most relevant passages. Returns passage text with file and line-range citations. Use it before answering questions about library files; cite the file and lines in your answer.",
    parameters: fields(['query'], {
      query: { type: 'string' },
      library_ids: { type: 'array', items: { type: 'string' } },
      limit: { type: 'integer' },
    }),
    label: ({ query }) => `Library search: ${optionalText(query).slice(0, LABEL_LENGTH)}`,
    async run(args, { app, owner }) {
      // A model is told the names alone. What it makes up narrows nothing.
      const named = new Set(textsOf(args.library_ids).map(comparable))
      const libraries = app.knowledge
        .list(owner)
        .filter(({ id, name }) => named.has(comparable(id)) || named.has(comparable(name)))
      const hits = await app.knowledge.search(textArgument(args, 'query'), {
        who: owner,
        libraryIds: libraries.map(({ id }) => id),
        limit: wholeArgument(args.limit, 0),
      })
      const passages = hits.map((hit) => `[${placeOf(hit)}] (${hit.libraryName})\n${hit.text}`)
      return passages.join('\n\n') || 'No matching passages in the enabled libraries.'
    },
  },
])

import { filterBookmarks } from '../../common/chats/bookmarks.ts'
import type { BookmarkRow } from '../../common/chats/chats.ts'
import { STATUSES } from '../../common/memory.ts'
import { memberIn } from '../../common/owners.ts'
import { mentionedPeople, type PersonProfile, personMeant } from '../../common/people.ts'
import type { MemoryEntry } from '../../common/settings.ts'
import type { ToolArgs, ToolContext, ToolDefinition, ToolResult } from '../../common/tools.ts'
import { shownPerson } from '../people/find.ts'
import { REMEMBERED } from '../people/memories.ts'
import { oneOf, optionalText, textArgument, textParameters } from './arguments.ts'
import { fitting } from './fitting.ts'
import { galleryTools } from './gallery.ts'
import { peopleTools } from './people.ts'
import { playbookTools } from './playbooks.ts'

const SCOPES = ['global', 'project']

export const memoryTools: ToolDefinition[] = [
  {
    name: 'remember',
    category: 'memory',
    risk: 'read',
    description:
      'Save a short fact or preference about the user for future chats (shown in every system prompt). Use only when the user asks you to remember something or states a lasting preference.',
    parameters: { type: 'object', properties: textParameters('fact'), required: ['fact'] },
    label: ({ fact }) => `Remember: ${fact ?? ''}`,
    async run(args, ctx) {
      const { deduped, entry } = saveDraft(args, ctx, 'user')
      const outcome = deduped ? 'Already saved' : 'Saved as a draft to approve in Memory Center'
      return withDraft(`${outcome}: ${entry.text}.${tellProfile(entry.text, ctx)}`, entry)
    },
  },
  {
    name: 'propose_memory',
    category: 'memory',
    risk: 'read',
    description:
      'Propose a fact for the assistant to remember. It arrives as a Draft in chat and in Memory Center and only becomes active after Approve.',
    parameters: {
      type: 'object',
      properties: textParameters('fact', 'scope', 'project_id'),
      required: ['fact'],
    },
    label: ({ fact }) => `Propose memory: ${fact ?? ''}`,
    async run(args, ctx) {
      const { deduped, entry } = saveDraft(args, ctx, 'assistant')
      const outcome = deduped ? 'Already remembered' : 'Proposed as a draft for approval'
      return withDraft(`${outcome}: ${entry.text}`, entry)
    },
  },
  {
    name: 'memory_list',
    category: 'memory',
    risk: 'read',
    description:
      'List saved memories (active, drafts and paused) with scope, source chat and use counts. Read-only.',
    parameters: { type: 'object', properties: textParameters('query', 'scope', 'status') },
    label: () => 'List memories',
    async run({ query, scope, status }, ctx) {
      const filter = { scope: oneOf(SCOPES, scope), status: oneOf(STATUSES, status) }
      const entries = isNobody(ctx) ? [] : ctx.app.memory.list(memberIn(ctx.app, ctx.owner), filter)
      const found = fitting(entries, optionalText(query), (entry) => `${entry.text} ${entry.sourceChatTitle}`)
      const others = entries.length ? ` Leave the query out to see all ${entries.length}.` : ''
      return found.map(memoryLine).join('\n') || `No memories match.${others}`
    },
  },
  {
    name: 'list_bookmarks',
    category: 'memory',
    risk: 'read',
    description:
      'List bookmarked (saved) messages across chats, with chat title, snippet, note, tags, highlights and pinned state. Use it to cite or reuse a saved answer, code snippet or decision without re-asking. Never returns anything but bookmark metadata and short snippets.',
    parameters: {
      type: 'object',
      properties: {
        q: { type: 'string', description: 'Search text to filter bookmarks' },
        tag: { type: 'string', description: 'Tag to filter by' },
      },
    },
    label: ({ tag }) => (tag ? `Saved messages tagged ${tag}` : 'Saved messages'),
    async run({ q, tag }, ctx) {
      const rows = isNobody(ctx)
        ? []
        : await ctx.app.store.listBookmarks({ owner: memberIn(ctx.app, ctx.owner) })
      const found = filterBookmarks(rows, optionalText(q), optionalText(tag))
      return found.map(bookmarkLine).join('\n') || 'No bookmarks saved yet.'
    },
  },
  ...peopleTools,
  ...playbookTools,
  ...galleryTools,
]

/** On the host a caller without an owner sees everything. In an organisation that would be every member's. */
const isNobody = ({ app, owner }: ToolContext) => !!app.tenant && !owner

function saveDraft(
  args: ToolArgs,
  { app, chatId, owner }: ToolContext,
  proposedBy: MemoryEntry['proposedBy'],
) {
  if (app.store.leavesNoTrace(chatId)) throw new Error('Memories are not kept in private chats.')
  const chat = chatId ? app.store.getChat(chatId) : null
  return app.memory.create({
    text: args.fact == null ? '' : textArgument(args, 'fact'),
    scope: optionalText(args.scope),
    // A model is never told the id of its chat's project.
    projectId: optionalText(args.projectId || args.project_id) || chat?.projectId,
    proposedBy,
    sourceChatId: chatId,
    sourceChatTitle: chat?.title,
    owner,
  })
}

function withDraft(text: string, entry: MemoryEntry): ToolResult {
  const { id: memoryId, text: memoryText, status: memoryStatus, sourceChatTitle } = entry
  return { text, meta: { memoryDraft: { memoryId, memoryText, memoryStatus, sourceChatTitle } } }
}

/** A fact that is surely about somebody known also goes onto their profile. Gives the sentence that says so. */
function tellProfile(fact: string, { app, owner }: ToolContext): string {
  try {
    const people = app.people.list({ owner })
    const person = personMeant(people, fact)
    if (!person) return askWho(mentionedPeople(people, fact))
    // By id, since somebody else may bear the same name.
    app.people.remember({ name: person.id, fact, source: REMEMBERED }, { owner })
    app.events.emit('people.updated', { id: person.id })
    return ` Also saved as a fact on ${person.displayName}'s profile.`
  } catch (error) {
    console.error('A remembered fact did not reach its profile.', error)
    return ''
  }
}

const askWho = (people: PersonProfile[]) =>
  people.length
    ? ` It is on nobody's profile. If it is about ${people.map(shownPerson).join(' or ')}, call people_remember with that id as the name.`
    : ''

function memoryLine({ status, scope, pinned, text, sourceChatTitle, useCount }: MemoryEntry): string {
  const state = `${status}/${scope}${pinned ? '/pinned' : ''}`
  return `- [${state}] ${text} (source: ${sourceChatTitle || 'none'}, used ${useCount})`
}

function bookmarkLine({ chatTitle, role, snippet, bookmark }: BookmarkRow): string {
  const { pinned, note, tags, highlights } = bookmark
  return [
    `- [${chatTitle}] ${role}${pinned ? ' (pinned)' : ''}: ${snippet}`,
    note && `Note: ${note}`,
    tags.length && `Tags: ${tags.join(', ')}`,
    highlights.length && `Highlights: ${highlights.map(({ text }) => `"${text}"`).join('; ')}`,
  ]
    .filter(Boolean)
    .join(' ')
}

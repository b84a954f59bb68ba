/** What a model would remember waits in the Memory Center until the person approves it. */
import type { PersonProfile } from '../../common/people/person.ts'
import type { MemoryEntry } from '../../common/settings.ts'
import type { ToolArgs, ToolContext, ToolResult } from '../../common/tools.ts'
import { shownPerson } from '../people/find.ts'
import { REMEMBERED } from '../people/memories.ts'
import { whoseFact } from '../people/whose-fact.ts'
import { optionalText, textArgument } from './arguments.ts'

export function saveDraft(
  args: ToolArgs,
  { app, chatId, owner }: ToolContext,
  proposedBy: MemoryEntry['proposedBy'],
) {
  if (app.store.leavesNoTrace(chatId)) throw new Error('Memories are not kept in private chats.')
  const chat = chatId ? app.store.getChat(chatId) : null
  // A model is never told the id of its chat's project.
  const projectId = optionalText(args.projectId || args.project_id) || chat?.projectId
  return app.memory.create({
    text: textArgument(args, 'fact'),
    // One of no project would be used in no chat.
    scope: projectId ? optionalText(args.scope) : 'global',
    projectId,
    proposedBy,
    sourceChatId: chatId,
    sourceChatTitle: chat?.title,
    owner,
  })
}

export function withDraft(text: string, entry: MemoryEntry): ToolResult {
  const { id: memoryId, text: memoryText, status: memoryStatus, sourceChatTitle } = entry
  return { text, meta: { memoryDraft: { memoryId, memoryText, memoryStatus, sourceChatTitle } } }
}

/** A fact that is surely about somebody known also goes onto their profile. Gives the sentence that says so. */
export function tellProfile(fact: string, { app, owner }: ToolContext): string {
  try {
    const { surely, perhaps } = whoseFact(app.people.list({ owner }), fact)
    if (!surely.length) return askWho(perhaps)
    for (const { id } of surely) {
      // By id, since somebody else may bear the same name.
      app.people.remember({ name: id, fact, source: REMEMBERED }, { owner })
      app.events.emit('people.updated', { id })
    }
    const whose = surely.map(({ displayName }) => `${displayName}'s`).join(' and ')
    return ` Also saved as a fact on ${whose} profile${surely.length > 1 ? 's' : ''}.`
  } catch (error) {
    console.error('A remembered fact did not reach its profile.', error)
    return ''
  }
}

const askWho = (people: PersonProfile[]) =>
  people.length
    ? ` It is on nobody's profile. If it is about ${people.map(shownPerson).join(' or ')}, call people_remember with that id as the name.`
    : ''

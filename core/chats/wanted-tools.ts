import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { chatModes } from '../../common/chats/modes.ts'
import { isNamedIn } from '../../common/connectors.ts'
import { isMediaMessage } from '../../common/media/messages.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import type { Talk } from '../context/talk.ts'
import { isForHelper } from '../uploads/attachments.ts'
import { hasRequest, wishesIn } from './wishes.ts'

type Family = NonNullable<ToolDefinition['family']>

/** A starter counts without its colon too: "Start a swarm of 10 agents to …". But "Tutorial" is no "Tutor". */
const phraseOf = (starter: string) => new RegExp(`^${starter.replace(': ', '\\b')}`, 'i')

/** A pasted text names many things. What is to be done with it stands before it or behind it. */
const SAID = 300
const withoutPasted = (text: string) =>
  text.length > 2 * SAID ? `${text.slice(0, SAID)}\n${text.slice(-SAID)}` : text

/** What a file is worked on with. A model that could only make a new one would lose what stands in it. */
const FILE_TOOLS: [RegExp, string][] = [
  [/\.(?:csv|tsv|xlsx?)\b/i, 'sheets'],
  [/\.(?:docx|xlsx|pptx)\b/i, 'edit_document'],
]

/** What the person calls a connector: its id, or the name in quotes with which its description begins. */
const namesOf = ({ name, description }: Family) => [name, /^[^:]*"(.+?)"/.exec(description)?.[1] ?? name]

function connectorsIn(words: string, tools: ToolDefinition[]): string[] {
  const families = new Map(tools.flatMap(({ family }) => (family ? [[family.name, family] as const] : [])))
  return [...families.values()]
    .filter((family) => namesOf(family).some((name) => isNamedIn(words, name)))
    .map(({ name }) => name)
}

/** Names of the tools, and of the families, that a chat is about: its last mode, and what its newest message names. */
export function wantedTools(
  chat: Chat,
  messages: ChatMessage[],
  tools: ToolDefinition[] = [],
  reader?: Pick<Talk, 'info' | 'helper'>,
): string[] {
  const asked = messages.flatMap((message) => (message.role === 'user' ? message : []))
  const mode = asked
    .map(({ text }) => chatModes.find(({ starter, tool }) => tool && phraseOf(starter).test(text)))
    .findLast(Boolean)
  const newest = asked.at(-1)
  const words = withoutPasted(messageText(newest))
  const files = newest?.attachments ?? []
  const named = [words, ...files.map(({ name }) => name)].join('\n')
  const hasPicture =
    messages.some(isMediaMessage) ||
    asked.some(({ attachments }) => attachments.some(({ kind }) => kind === 'image'))
  return [
    mode?.tool,
    chat.tutorId && 'tutor',
    ...FILE_TOOLS.map(([kind, tool]) => kind.test(named) && tool),
    reader && files.some((file) => isForHelper(file, reader.info, reader.helper)) && 'spawn_agent',
    hasPicture && hasRequest(words) && 'edit_image',
    ...connectorsIn(words, tools),
    ...wishesIn(words),
  ].flatMap((name) => name || [])
}

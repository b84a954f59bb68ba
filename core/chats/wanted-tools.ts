import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { chatModes } from '../../common/chats/modes.ts'
import { isNamedIn } from '../../common/connectors.ts'
import { isSomebody } from '../../common/people/relation-words.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import type { Talk } from '../context/talk.ts'
import { isForHelper } from '../uploads/attachments.ts'
import { WISHES } from './wishes.ts'

type Family = NonNullable<ToolDefinition['family']>

/** A starter counts without its colon too: "Start a swarm of 10 agents to …". But "Tutorial" is no "Tutor". */
const phraseOf = (starter: string) => new RegExp(`^${starter.replace(': ', '\\b')}`, 'i')

/** A pasted text names many things. What is to be done with it stands before it or behind it. */
const SAID = 300
const withoutPasted = (text: string) =>
  text.length > 2 * SAID ? `${text.slice(0, SAID)}\n${text.slice(-SAID)}` : text

/** What a file that stands with the question is worked on with. */
const FILE_TOOLS: [RegExp, string][] = [
  [/\.(?:docx|xlsx|pptx)$/i, 'edit_document'],
  [/\.(?:csv|tsv|xlsx?)$/i, 'sheets'],
]

const PICTURE = /\.(?:jpe?g|png|webp|heic|avif)$/i
/** "Make the sky bluer" says nothing of a picture that lies beside it; "What is this flower?" wants no other one. */
const CHANGED =
  /\b(?:make|turn|remove|erase|take|get rid|add|put|crop|cut|replace|blur|brighten|darken|sharpen|retouch|mach\w*|entfern\w*|nimm|nehmen|schneid\w*|ersetz\w*|füge?|retuschier\w*|aufhellen|tausch\w*)\b/i

/** What the person calls a connector: its id, or the name in quotes with which its description begins. */
const namesOf = ({ name, description }: Family) => [name, /^[^:]*"(.+?)"/.exec(description)?.[1] ?? name]

function connectorsIn(words: string, tools: ToolDefinition[]): string[] {
  const families = new Map(tools.flatMap(({ family }) => (family ? [[family.name, family] as const] : [])))
  return [...families.values()]
    .filter((family) => namesOf(family).some((name) => isNamedIn(words, name)))
    .map(({ name }) => name)
}

/** "What can I cook for my son?" */
const speaksOfSomebody = (words: string) =>
  words
    .toLowerCase()
    .split(/[^\p{L}-]+/u)
    .some(isSomebody)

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
  const wishes = WISHES.flatMap(([clue, names]) => (clue.test(words) ? names.split(' ') : []))
  const isAttached = (kind: RegExp) => newest?.attachments.some(({ name }) => kind.test(name))
  const forFiles = FILE_TOOLS.filter(([kind]) => isAttached(kind))
  return [
    mode?.tool,
    chat.tutorId && 'tutor',
    ...forFiles.map(([, tool]) => tool),
    reader &&
      newest?.attachments.some((file) => isForHelper(file, reader.info, reader.helper)) &&
      'spawn_agent',
    isAttached(PICTURE) && CHANGED.test(words) && 'edit_image',
    speaksOfSomebody(words) && 'people_get',
    ...connectorsIn(words, tools),
    ...wishes,
  ].flatMap((name) => name || [])
}

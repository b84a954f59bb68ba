import { saidAt } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import { clamp } from '../../common/numbers.ts'
import { maySee } from '../../common/owners.ts'
import { SEARCH_TYPES, type SearchResult } from '../../common/search.ts'
import { excerpt, oneLine } from '../../common/text.ts'
import type { ToolArgs, ToolContext } from '../../common/tools.ts'
import { tellsStrangers } from '../loop/strangers.ts'
import { readableChat } from '../search/chat-search.ts'
import { breather } from '../system/breather.ts'
import { fields, ofGroup, oneOf, optionalText, textParameters, wholeArgument } from './arguments.ts'
import { dayAt, dayIn, zoneOf } from './days.ts'

const USUAL_RESULTS = 20
/** Chats that are listed where the words lead nowhere: people ask for "the car", and the chat spoke of a Fabia. */
const LISTED_CHATS = 40
/** So many answers stand there at this length: no tool opens another chat. */
const ANSWERED = 3
const ANSWER = 600
const NEAR = 'Nothing holds all of these words. The nearest:'
const AGAIN = 'Search again with a word from the title that may be meant'
const OTHER_DAYS = ', or with from and to for other days'

const lineOf = ({ type, title, ts, snippet }: SearchResult, zone: string) =>
  `- [${type}] ${title}${ts ? `, ${dayAt(zone, ts)}` : ''} — ${snippet}`
const nothing = (query: string) => `No results for "${query}".`

export const searchTools = ofGroup('memory', [
  {
    name: 'search_everything',
    risk: 'read',
    description:
      'Search every saved chat, agent report, uploaded file, playbook and project on this PC (offline, local index). Use it to find past work instead of re-asking. from and to (dates such as 2027-01-15) keep what is from these days.',
    parameters: fields(['query'], {
      query: { type: 'string' },
      type: { type: 'string', enum: [...SEARCH_TYPES] },
      limit: { type: 'integer' },
      ...textParameters('from', 'to'),
    }),
    label: ({ query }) => `Search everything: ${optionalText(query)}`,
    async run(args, ctx) {
      const { app, owner } = ctx
      // "What did we talk about last week?" has days, and no words.
      const query = optionalText(args.query).trim()
      const options = {
        type: oneOf(SEARCH_TYPES, args.type),
        limit: wholeArgument(args.limit, 0) || USUAL_RESULTS,
        owner: app.tenant && owner,
        except: questionOf(ctx),
        ...daysOf(args, ctx),
      }
      if (app.tenant && !owner) return nothing(query)
      const { results, isNear } = await app.search.find(query, options)
      const lines = withAnswers(results, ctx)
      const meta = (await showStrangers(results, ctx)) ? { isStrangers: true as const } : undefined
      if (results.length && !isNear) return { text: lines.join('\n'), meta }
      const found = isNear ? [NEAR, ...lines] : query ? [nothing(query)] : []
      const chats = !options.type || options.type === 'chat' ? newestChats(ctx, options) : []
      return { text: [...found, ...chats].join('\n') || nothing(query), meta }
    },
  },
])

/**
 * "Which wine goes with fish?" is found by its words, and people ask what was recommended. In an answer that is found
 * itself, that may stand far from them.
 */
function withAnswers(results: SearchResult[], ctx: ToolContext): string[] {
  const found = new Set(results.map(({ messageId }) => messageId))
  const zone = zoneOf(ctx)
  let left = ANSWERED
  return results.map((result) => {
    const answer = left ? answerIn(result, ctx) : undefined
    const isFound = answer?.id === result.messageId
    if (!answer || (!isFound && found.has(answer.id))) return lineOf(result, zone)
    left--
    const text = oneLine(messageText(answer))
    if (isFound) return lineOf({ ...result, snippet: around(result.snippet, text) }, zone)
    return `${lineOf(result, zone)}\n  The answer was: ${excerpt(text, 0, ANSWER)}`
  })
}

/** Whether hits may show what strangers wrote. */
async function showStrangers(results: SearchResult[], ctx: ToolContext): Promise<boolean> {
  const { app } = ctx
  const breathe = breather()
  for (const result of results) {
    if (result.type === 'file' || result.type === 'agent') return true
    const { messages = [] } = readableChat(app.store, result.chatId ?? '') ?? {}
    if (tellsStrangers(messages, answerIn(result, ctx)?.id, app)) return true
    await breathe()
  }
  return false
}

/** The answer that was found, or that to the question that was. */
function answerIn({ type, chatId, messageId }: SearchResult, { app }: ToolContext) {
  if (type !== 'chat') return
  const messages = readableChat(app.store, chatId ?? '')?.messages ?? []
  const at = messages.findIndex(({ id }) => id === messageId)
  const answer = messages[at]?.role === 'user' ? messages[at + 1] : messages[at]
  return answer?.role === 'assistant' && messageText(answer) ? answer : undefined
}

/** As much of the text as an answer may have, with the snippet in the middle. */
function around(snippet: string, text: string): string {
  const hit = snippet.replace(/^…|…$/g, '')
  const start = text.indexOf(hit) - (ANSWER - hit.length) / 2
  const first = clamp(Math.round(start), 0, Math.max(0, text.length - ANSWER))
  return text.includes(hit) ? excerpt(text, first, first + ANSWER) : snippet
}

/** "What did I decide last month?" */
function daysOf({ from, to }: ToolArgs, ctx: ToolContext): Pick<Wanted, 'from' | 'to'> {
  const zone = zoneOf(ctx)
  return { ...(from && { from: dayIn(zone, from).begins }), ...(to && { to: dayIn(zone, to).ends }) }
}

interface Wanted {
  owner: string | null | undefined
  from?: number
  to?: number
}

function newestChats(ctx: ToolContext, { owner, from = 0, to = Infinity }: Wanted): string[] {
  const { app, chatId } = ctx
  const zone = zoneOf(ctx)
  const chats = app.store
    .listChats()
    .filter((chat) => chat.id !== chatId && !app.store.leavesNoTrace(chat.id) && maySee(chat, owner))
    .filter((chat) => saidAt(chat) >= from && chat.createdAt <= to)
    .sort((a, b) => saidAt(b) - saidAt(a))
  if (!chats.length) return []
  const which = from || to < Infinity ? 'The chats of these days.' : 'The newest chats.'
  return [
    `${which} ${AGAIN}${chats.length > LISTED_CHATS ? OTHER_DAYS : ''}:`,
    ...chats.slice(0, LISTED_CHATS).map((chat) => `- ${chat.title}, ${dayAt(zone, saidAt(chat))}`),
  ]
}

/** What the search is made for holds all the words, and answers nothing. */
function questionOf({ app, chatId, agentId }: ToolContext): Set<string> {
  const messages = app.store.getChat(chatId ?? '')?.messages ?? []
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user'))
  return new Set([`agent:${agentId}`, ...turn.map(({ id }) => `chat:${chatId}:${id}`)])
}

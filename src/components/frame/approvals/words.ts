import type { ApprovalDecision, ApprovalRequest } from '../../../../common/approvals.ts'
import { askedName } from '../../../../common/pc-tools.ts'
import type { UiText } from '../../../i18n/texts.ts'
import type { AppState } from '../../../store/state.ts'
import { isPosixPlatform } from '../../widgets/platform.ts'

/** How a question to the person is worded. */

/** Where the tool runs, when it is not here. */
const whereOf = ({ remotePc, pc }: ApprovalRequest) => (remotePc ? ` on ${pc || 'your default PC'}` : '')

export const toolOf = ({ tool }: ApprovalRequest) => askedName(tool ?? '', !isPosixPlatform)

export const nameOf = (request: ApprovalRequest) => `Approval needed: ${request.tool}${whereOf(request)}`

/** Questions by the tool that asks, else by its risk. */
const TITLES: Record<string, string | undefined> = {
  workflow_approval: 'Continue this workflow?',
  browser_page: 'A web page asks',
  handoff: 'Your turn in the Browser panel',
  submit: 'Submit this form?',
}

export const questionOf = (request: ApprovalRequest) =>
  TITLES[request.tool] ?? TITLES[request.risk] ?? `Allow ${toolOf(request)}${whereOf(request)}?`

export function titleOf(
  request: ApprovalRequest,
  { chats, split }: Pick<AppState, 'chats' | 'split'>,
): string {
  const { chatId } = request
  const title = questionOf(request)
  if (!chatId) return title
  const chat = chats.find(({ id }) => id === chatId)?.title || 'chat'
  const pane = split.chatIds.length > 1 ? split.chatIds.indexOf(chatId) : -1
  return `${title} (${chat}${pane < 0 ? '' : ` · Pane ${pane + 1}`})`
}

export function originOf({ via, agentName }: ApprovalRequest): string {
  if (via) return `Requested from ${via}`
  return agentName ? `Requested by agent “${agentName}”` : 'Requested in your chat'
}

/** Signs that turn the text behind them round: a command would read otherwise than it runs. */
const TURNS = /[\u202a-\u202e\u2066-\u2069]/g
const BREAK = '[\\n\\v\\f\\u0085\\u2028\\u2029]'
const BREAKS = new RegExp(BREAK, 'g')
/** Within a line: blanks, and signs that nobody sees. */
const BLANK = '[\\p{Zs}\\p{Default_Ignorable_Code_Point}\\t\\r\\u2800]'
/** Many in a row would push what follows them out of sight. */
const EMPTY_LINES = new RegExp(`${BREAK}(?:${BLANK}*${BREAK}){4,}`, 'gu')
const MANY_BLANKS = new RegExp(`${BLANK}{100,}`, 'gu')
const nameSign = (sign: string) => `[U+${sign.charCodeAt(0).toString(16).toUpperCase()}]`

export function detailOf({ summary, args }: ApprovalRequest): string {
  const detail = summary || (args && Object.keys(args).length ? JSON.stringify(args, null, 2) : '')
  return detail
    .replace(TURNS, nameSign)
    .replace(EMPTY_LINES, (lines) => `\n[${lines.match(BREAKS)!.length - 1} empty lines]\n`)
    .replace(MANY_BLANKS, (blanks) => ` [${blanks.length} blanks] `)
}

interface Answer {
  decision: ApprovalDecision
  text: string
  /** The button's accessible name where that says more than the text. */
  name?: string
}

/** The answers to choose from; the last one refuses. */
export function answersTo(request: ApprovalRequest, t: UiText): Answer[] {
  const { labels, allowAll, tool } = request
  const deny: Answer = { decision: 'deny', text: labels?.deny || t('deny') }
  if (labels) return [{ decision: 'allow', text: labels.allow }, deny]
  if (allowAll) return [{ decision: 'allow', text: t('allowAll30') }, deny]
  // One command stands for all: whoever trusts "date" has trusted every other.
  const always =
    tool === 'run_powershell'
      ? { text: t('trustCommands') }
      : { text: t('trustTool'), name: `Trust ${tool} from now on` }
  return [{ decision: 'allow', text: t('allow') }, { decision: 'always', ...always }, deny]
}

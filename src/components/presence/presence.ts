/** What the assistant is doing right now, as one sentence and the state of its orb. */
import type { MessagePart, ToolPart } from '../../../common/chats/messages.ts'
import { lowerFirst } from '../../../common/text.ts'
import { isActive } from '../activity/activity.ts'
import { describeToolCall, withSpaces } from '../activity/phrasing.ts'

/** How many parts back a step is looked for. */
const LAST_PARTS = 50
const MAX_AGENTS = 1000
const MAX_APPROVALS = 999

const SENTENCES = {
  approval: 'is paused for your approval',
  error: 'hit an error',
  speaking: 'is speaking',
  listening: 'is listening',
  tool: 'is using a tool',
  reasoning: 'is thinking',
  streaming: 'is working on your chat',
  done: 'is done',
  idle: 'is idle',
}

/** Whatever the caller knows: of the whole window, of one answer, of an agent or of a swarm. */
export interface PresenceFacts {
  parts?: readonly MessagePart[]
  /** The status of the answer or the agent. */
  status?: string
  runningAgents?: number
  pendingApprovals?: number
  busy?: boolean
  error?: boolean
  speaking?: boolean
  listening?: boolean
  done?: boolean
  reducedMotion?: boolean
}

export interface PresenceState {
  state: keyof typeof SENTENCES
  sentence: string
  /** The name and the tooltip of every orb. */
  label: string
  runningAgents: number
  pendingApprovals: number
  reducedMotion: boolean
}

export function assistantStatus(facts: PresenceFacts = {}): PresenceState {
  const state = stateOf(facts)
  const verb = state === 'tool' && verbOf(facts.parts)
  const sentence = `Assistant ${verb ? `is ${lowerFirst(verb)}` : SENTENCES[state]}`
  return {
    state,
    sentence,
    label: `Assistant status: ${sentence}`,
    runningAgents: Math.min(facts.runningAgents ?? 0, MAX_AGENTS),
    pendingApprovals: Math.min(facts.pendingApprovals ?? 0, MAX_APPROVALS),
    reducedMotion: !!facts.reducedMotion,
  }
}

const AT_WORK = ['streaming', 'running', 'queued', 'waiting']

function stateOf({ status, parts = [], ...facts }: PresenceFacts): PresenceState['state'] {
  const isAtWork = !!status && AT_WORK.includes(status)
  // Work that has ended keeps its thoughts, and may keep a step that was cut off.
  const current = isAtWork || !status ? parts : []
  if (facts.pendingApprovals || status === 'waiting') return 'approval'
  if (facts.error || status === 'error') return 'error'
  if (facts.speaking) return 'speaking'
  if (facts.listening) return 'listening'
  if (current.some((part) => part.type === 'tool' && isActive(part))) return 'tool'
  if (current.some((part) => part.type === 'reasoning' && /\S/.test(part.text))) return 'reasoning'
  if (facts.busy || isAtWork || facts.runningAgents) return 'streaming'
  return facts.done || status === 'done' ? 'done' : 'idle'
}

/** Of a step of the agent server's own there may be no more than a name. */
function verbOf(parts: readonly MessagePart[] = []): string {
  const phrase = lastToolNowPhrase(parts)
  return !phrase || phrase.includes(' ') ? phrase : `using ${withSpaces(phrase)}`
}

export const lastToolPart = (parts: readonly MessagePart[]) =>
  parts.slice(-LAST_PARTS).findLast((part): part is ToolPart => part.type === 'tool' && !!part.name)

/** "Searching the web for “tides”"; empty without a step. */
export function lastToolNowPhrase(parts: readonly MessagePart[]): string {
  const step = lastToolPart(parts)
  return step ? describeToolCall(step).now.replace(/…$/, '') : ''
}

const UNITS = [
  { size: 86_400, word: 'd' },
  { size: 3600, word: 'h' },
  { size: 60, word: 'min' },
  { size: 1, word: 's' },
]

/** "12 s", "2 min 5 s", "1 d 3 h". */
export function formatElapsedWords(ms: number): string {
  if (ms < 1000) return 'under a second'
  const seconds = Math.round(ms / 1000)
  const [large, small] = UNITS.filter(({ size }) => seconds >= size)
  const rest = small ? ` ${Math.floor((seconds % large.size) / small.size)} ${small.word}` : ''
  return `${Math.floor(seconds / large.size)} ${large.word}${rest}`
}

/**
 * Puts tool calls into words. People never read a tool's name: a call is a phrase while it runs and another
 * one afterwards, and a run of calls is one sentence.
 */
import type { ToolPart } from '../../../common/chats/messages.ts'
import { countNoun, lowerFirst, upperFirst } from '../../../common/text.ts'
import type { ToolArgs } from '../../../common/tools.ts'
import { inPast, type PhraseArgs, TOOL_PHRASES, type ToolKind } from './tool-phrases.ts'
import { isReadMethod, pcLabel, timesWord } from './words.ts'

type PhrasedCall = Pick<ToolPart, 'name'> & Partial<Pick<ToolPart, 'args' | 'external' | 'label'>>

export interface ToolPhrase {
  /** "Searching the web for “tides”" */
  now: string
  /** "Searched the web for “tides”" */
  past: string
  kind: ToolKind
}

/** The connector of the person's own devices. */
const DEVICES = 'daduv__'

export const withSpaces = (name: string) => name.replaceAll('_', ' ')

export function describeToolCall({ name, args = {}, external, label }: PhrasedCall): ToolPhrase {
  if (Object.hasOwn(TOOL_PHRASES, name)) return describeNamed(name, args)
  if (external) return { now: label || name, past: label || name, kind: 'hermes' }
  if (name.startsWith(DEVICES)) return describeDeviceCall(withSpaces(name.slice(DEVICES.length)))
  return { now: `Using ${withSpaces(name)}`, past: `Used ${withSpaces(name)}`, kind: 'other' }
}

function describeNamed(name: string, args: ToolArgs): ToolPhrase {
  const [kind, now, past] = TOOL_PHRASES[name]
  const pc = typeof args.pc === 'string' ? args.pc.trim() : ''
  const call: PhraseArgs = { args, pc, on: pc && ` on ${pc}` }
  const say = (phrase: typeof now) => (typeof phrase === 'string' ? phrase : phrase(call))
  return { now: say(now), past: past ? say(past) : inPast(say(now)), kind }
}

function describeDeviceCall(task: string): ToolPhrase {
  const now = task.includes('exec') ? 'Running a command on a DADUV device' : `Checking DADUV (${task})`
  return { now, past: inPast(now), kind: 'daduv' }
}

const CAPTURES = ['screenshot_screen', 'pc_snapshot']
const GITHUB_WRITES = ['post_pr_review', 'site_publish']
const MEMORY_WRITES = ['remember', 'propose_memory']

const uses = (calls: PhrasedCall[], names: string[]) => calls.some(({ name }) => names.includes(name))
const changes = (calls: PhrasedCall[]) =>
  uses(calls, GITHUB_WRITES) || calls.some(({ args = {} }) => !isReadMethod(args))

/** "deep research started for “Tea”", without what comes later. */
const ownWords = (call: PhrasedCall) => lowerFirst(describeToolCall(call).past.split('; the ')[0])

/** What the calls of one kind come to, in the order of the sentence. */
const SUMMARIES: [ToolKind, (calls: PhrasedCall[]) => string | string[]][] = [
  ['search', ({ length }) => `searched the web${timesWord(length)}`],
  ['read', ({ length }) => `read ${countNoun(length, 'page')}`],
  ['browser', () => 'used the browser'],
  [
    'agents',
    (calls) => {
      const started = calls.reduce((sum, call) => sum + agentsStarted(call), 0)
      if (started) return `ran ${countNoun(started, 'agent')}`
      return calls.length === 1 ? ownWords(calls[0]) : 'checked on the agents'
    },
  ],
  ['command', ({ length }) => `ran ${countNoun(length, 'command')}`],
  ['file', ({ length }) => `looked at ${countNoun(length, 'file')}`],
  ['write', ({ length }) => `changed ${countNoun(length, 'file')}`],
  ['cloudflare', (calls) => (changes(calls) ? 'changed Cloudflare' : 'checked Cloudflare')],
  ['github', (calls) => (changes(calls) ? 'changed GitHub' : 'checked GitHub')],
  ['daduv', () => 'used DADUV'],
  ['pc', () => `checked ${pcLabel()}`],
  ['pcs', () => 'checked which PCs are online'],
  [
    'screen',
    (calls) => [
      ...(uses(calls, CAPTURES) ? ['looked at your screen'] : []),
      ...(uses(calls, ['pc_input']) ? ['used your PC'] : []),
      ...(uses(calls, ['clipboard_read', 'clipboard_write']) ? ['used your clipboard'] : []),
    ],
  ],
  ['open', ({ length }) => `opened ${countNoun(length, 'thing')}`],
  ['api', ({ length }) => `called ${countNoun(length, 'API')}`],
  ['memory', (calls) => (uses(calls, MEMORY_WRITES) ? 'saved a memory' : 'checked saved memories')],
  ['vault', () => 'checked the vault'],
  ['signup', () => 'worked on the sign-up queue'],
  ['hermes', ({ length }) => `used ${countNoun(length, 'Hermes tool')}`],
  ['other', (calls) => (calls.length === 1 ? ownWords(calls[0]) : `used ${calls.length} other tools`)],
]

function agentsStarted({ name, args = {} }: PhrasedCall): number {
  if (name === 'spawn_agent') return 1
  if (name === 'spawn_agents') return Array.isArray(args.agents) ? args.agents.length : 0
  return name === 'spawn_swarm' ? Number(args.count) || 0 : 0
}

/** Tells a run of calls in one sentence; "Done" for none. */
export function summarizeActivity(calls: PhrasedCall[]): string {
  const byKind = Map.groupBy(calls, (call) => describeToolCall(call).kind)
  const phrases = SUMMARIES.flatMap(([kind, summary]) => {
    const some = byKind.get(kind)
    return some ? summary(some) : []
  })
  const last = phrases.pop()
  if (!last) return 'Done'
  return upperFirst(phrases.length ? `${phrases.join(', ')} and ${last}` : last)
}

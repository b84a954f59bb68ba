import { resolve } from 'node:path'
import { MORE_TOOLS } from '../../core/context/more-tools.ts'
import type { ReceivedRequest } from './http-server.ts'
import { type Answer, lastUserText, type ModelServer } from './model-server.ts'
import { CHART, DIAGRAM, SHOWPIECES, swarmReport } from './showpieces.ts'

const WORD_PAUSE_MS = 15
/** The window in tokens, and how many are read in a second. */
const WINDOW = 262_144
const SPEED = 100_000
/** A file that is there for certain, wherever the chat's own folder lies. */
const README = resolve(import.meta.dirname, '../../README.md')

const TOPICS: [RegExp, Answer][] = [
  [/\b(diagrams?|flow ?charts?)\b/i, DIAGRAM],
  [/\b(charts?|graphs?|plots?)\b/i, CHART],
  [
    /\btable\b/i,
    {
      text: `Three ways to boil an egg:

| Egg | Minutes | White | Yolk |
|:--|--:|:--|:--|
| Soft | 5 | just set | runny |
| Medium | 7 | firm | like honey |
| Hard | 10 | firm | crumbly |

Put the eggs into boiling water, and count from there.`,
    },
  ],
  [
    /\b(code|program|script|function)\b/i,
    {
      text: `Here is a function that groups words by their first letter:

\`\`\`ts
function byInitial(words: string[]): Map<string, string[]> {
  return Map.groupBy(words, (word) => word[0].toLowerCase())
}

byInitial(['apple', 'Avocado', 'banana']) // a: apple, Avocado; b: banana
\`\`\`

It reads the list once, so a million words are no trouble.`,
    },
  ],
  [
    /\b(maths?|formula|equation)\b/i,
    {
      reasoning:
        'A quadratic equation shows inline and displayed formulas. Completing the square explains it.',
      text: `The solutions of $ax^2 + bx + c = 0$ with $a \\neq 0$ are

$$x = \\frac{-b \\pm \\sqrt{b^2 - 4ac}}{2a}$$

When $b^2 - 4ac < 0$, neither of them is a real number.`,
    },
  ],
  [
    /\b(think|reason|puzzle)\b/i,
    {
      reasoning: `Three switches, one lamp in the next room, and only one look at it. Light alone tells two cases apart, so something else must help.

A lamp that was on stays warm for a while. That makes three cases: lit, dark and warm, dark and cold.`,
      text: `1. Turn on the **first** switch and wait five minutes.
2. Turn it off, and turn on the **second**.
3. Go and look: a lit lamp belongs to the second switch, a *warm* dark one to the first, a cold one to the third.`,
    },
  ],
  [
    /\blong\b/i,
    {
      text: Array.from(
        { length: 40 },
        (_, day) => `## Day ${day + 1}

We walked along the coast until noon. The path rose to the lighthouse, fell to a small harbour and left the sea behind it. In the evening there was soup, and someone found a guitar.

`,
      ).join(''),
    },
  ],
  [/\bfail\b/i, { text: 'This answer breaks off in the middle of', ends: 'broken' }],
]

const GREETING: Answer = {
  reasoning: 'Someone is trying me out. I should show what I can do.',
  text: `Hello! I am a **built-in practice model**: no key, no network, and no real intelligence. Ask me for

- a *swarm* of agents, a *document*, an *artifact* (a small app) or a *schedule*,
- a *chart*, a *diagram*, a *table*, some *code*, a *formula* or a *puzzle*,
- a *long* answer, or one that is meant to *fail*,
- something that needs a tool: \`list this folder\`, \`run uname -a\`, \`search for tide tables\` or \`read ${README}\`.

Plain words will do, such as "Show me a swarm". I have one example of each.`,
}

/** For Inline, which shows the words as they are and may put them in the place of the selected text. */
const PLAIN: Answer = {
  text: 'I am a practice model and cannot work on this text. Pick a real model at the top of the window.',
}

/** What the program adds to a message: what it has looked up, its files, and the time. */
const ADDED = /^[\s\S]*\[(?:The user's message|Attached: [^\n]*)\]\n+|(\n+\[[^\n]*\])+$/g

/** What asks for which tool; the last group is its argument. */
const ERRANDS: [RegExp, tool: string, argument: string][] = [
  [/\b(?:read|open)\s+(?:the\s+)?(?:file\s+)?[`"']?([^\s`"']*[./][^\s`"']*)/i, 'read_file', 'path'],
  [
    /\blist\s+(?:the\s+)?(?:this\s+)?(?:files\s+in\s+)?(?:folder\s*)?[`"']?([^\s`"']*)/i,
    'list_directory',
    'path',
  ],
  // "Run a swarm" names no command.
  [/\brun\s+(?!(?:an?|the|me)\s)[`"']?([^`"'\n]+)/i, 'run_powershell', 'command'],
  [/\bsearch\s+(?:the web\s+)?(?:for\s+)?(.+)/i, 'web_search', 'query'],
]

/** Makes the server the practice model of `npm run model`. */
export function playPractice(server: ModelServer): void {
  server.answer = friendlyReply
  server.title = friendlyTitle
  server.models = [{ id: 'practice' }]
  server.behaveLike({ kind: 'ollama', window: WINDOW, longest: WINDOW, speed: SPEED, slots: 8, easy: true })
}

/** A reply that shows something of what was asked for. */
export function friendlyReply(call: ReceivedRequest): Answer {
  return { pace: WORD_PAUSE_MS, ...chooseReply(call) }
}

function chooseReply(call: ReceivedRequest): Answer {
  const { messages, tools = [] } = call.body
  const newest = messages.at(-1)
  const hasAskedForTools = messages.at(-2)?.tool_calls?.[0].function.name === MORE_TOOLS
  if (newest.role === 'tool' && !hasAskedForTools)
    return { text: closingWords(messages.at(-2), String(newest.content)) }
  const text = lastUserText(call).replace(ADDED, '')
  const report = swarmReport(text)
  if (report) return report
  const isOffered = (name: string) => tools.some((tool: any) => tool.function.name === name)
  /** A tool that is not there it asks for, as real models do. */
  const use = (name: string, args: Record<string, unknown>): Answer => {
    if (isOffered(name)) return { tools: [{ name, args }] }
    return isOffered(MORE_TOOLS) && !hasAskedForTools
      ? { tools: [{ name: MORE_TOOLS, args: { name } }] }
      : { text: 'That takes a tool which I was not given here. Are tools switched on?' }
  }
  // Background work asks without a system prompt, and most of it reads records.
  if (messages.length === 1 && /\bJSON\b/.test(text))
    return { text: JSON.stringify({ goal: 'Trying out the practice model' }) }
  if (/without Markdown/.test(String(messages[0].content))) return PLAIN
  // What the agents are to do is no errand.
  for (const [pattern, name, argument] of /^spawn\b/i.test(text) ? [] : ERRANDS) {
    const match = pattern.exec(text)
    const opening = hasAskedForTools ? '' : 'Let me see.'
    if (match && tools.length) return { text: opening, ...use(name, { [argument]: match[1] || '.' }) }
  }
  const piece = SHOWPIECES.find(({ asked }) => asked.test(text))
  if (piece) return use(piece.tool, piece.args())
  return TOPICS.find(([pattern]) => pattern.test(text))?.[1] ?? GREETING
}

/** A step that was refused or has failed is quoted like an errand's. */
function closingWords(asking: { tool_calls?: { function: { name: string } }[] }, result: string): string {
  const piece = SHOWPIECES.find(({ tool }) => tool === asking.tool_calls?.[0].function.name)
  return piece && result.startsWith(piece.worked)
    ? piece.closing
    : `This is what came back:\n\n${quote(result)}`
}

/** As it stands: listings and what commands print would run together in a paragraph. */
function quote(text: string): string {
  const lines = text.slice(0, 600).split('\n').slice(0, 12)
  return ['~~~text', ...lines, '~~~'].join('\n')
}

/** The first words of the chat make its title. It is asked for at the end of the chat, or with its first exchange. */
function friendlyTitle(call: ReceivedRequest): Answer {
  const first = call.body.messages.find(({ role }: { role: string }) => role === 'user')
  const text = lastUserText({ ...call, body: { messages: [first] } }).replace(ADDED, '')
  const asked = /^User: (.*)$/m.exec(text)?.[1] ?? text
  return { text: asked.split(/\s+/).slice(0, 5).join(' ') || 'A first try' }
}

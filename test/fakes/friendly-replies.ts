import type { ReceivedRequest } from './http-server.ts'
import { type Answer, lastUserText } from './model-server.ts'

const WORD_PAUSE_MS = 15

const TOPICS: [RegExp, Answer][] = [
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

- a *table*, some *code*, a *formula* or a *puzzle*,
- a *long* answer, or one that is meant to *fail*,
- something that needs a tool: \`read README.md\`, \`list this folder\`, \`run uname -a\` or \`search for tide tables\`.`,
}

/** What asks for which tool; the last group is its argument. */
const ERRANDS: [RegExp, tool: string, argument: string][] = [
  [/\b(?:read|open)\s+(?:the\s+)?(?:file\s+)?[`"']?([^\s`"']*[./][^\s`"']*)/i, 'read_file', 'path'],
  [
    /\blist\s+(?:the\s+)?(?:this\s+)?(?:files\s+in\s+)?(?:folder\s*)?[`"']?([^\s`"']*)/i,
    'list_directory',
    'path',
  ],
  [/\brun\s+[`"']?([^`"'\n]+)/i, 'run_powershell', 'command'],
  [/\bsearch\s+(?:the web\s+)?(?:for\s+)?(.+)/i, 'web_search', 'query'],
]

/** A reply that shows something of what was asked for. */
export function friendlyReply(call: ReceivedRequest): Answer {
  return { pace: WORD_PAUSE_MS, ...chooseReply(call) }
}

function chooseReply(call: ReceivedRequest): Answer {
  const { messages, tools = [] } = call.body
  const newest = messages.at(-1)
  if (newest.role === 'tool') return { text: `This is what came back:\n\n${quote(String(newest.content))}` }
  const text = lastUserText(call)
  // Background work asks without a system prompt, and most of it reads records.
  if (messages.length === 1 && /\bJSON\b/.test(text))
    return { text: JSON.stringify({ goal: 'Trying out the practice model' }) }
  for (const [pattern, name, argument] of ERRANDS) {
    const match = pattern.exec(text)
    const offered = tools.some((tool: any) => tool.function.name === name)
    if (match && offered)
      return { text: 'Let me see.', tools: [{ name, args: { [argument]: match[1] || '.' } }] }
  }
  return TOPICS.find(([pattern]) => pattern.test(text))?.[1] ?? GREETING
}

function quote(text: string): string {
  const lines = text.slice(0, 600).split('\n').slice(0, 12)
  return lines.map((line) => `> ${line}`).join('\n')
}

/** The first words of the chat make its title. */
export function friendlyTitle(call: ReceivedRequest): Answer {
  const [, asked = ''] = /^User: (.*)$/m.exec(lastUserText(call)) ?? []
  return { text: asked.split(/\s+/).slice(0, 5).join(' ') || 'A first try' }
}

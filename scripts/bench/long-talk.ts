/** What a server near by reads anew in a long talk with files: at a hundred tokens a second, each of them is a wait. */
import { sum } from '../../common/numbers.ts'
import { lastUserText } from '../../test/fakes/model-server.ts'
import { type Bench, start } from '../../test/start.ts'
import { print } from './print.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' }
/** Windows, with the tokens that may be read anew in each: what is new takes nearly as many. */
const WINDOWS = [
  [8192, 35_000],
  [16_384, 45_000],
  [65_536, 55_000],
]
const TURNS = 60
const SENTENCE = 'The harbour was built in the old days, and ships still leave it every morning. '
const ANSWER = SENTENCE.repeat(6)
const SUMMARY = `- ${SENTENCE}\n`.repeat(6)

const figures = (row: number) => [row, row * 7919, (row * 104_729) % 9973, (row * 31) % 997].join(';')
const TABLE = `id;paid;due;rest\n${Array.from({ length: 220 }, (_, row) => figures(row)).join('\n')}`
const LETTER = 'Dear all, the meeting about the garden is moved, since the hall is being painted. '.repeat(60)

export async function benchLongTalk(): Promise<void> {
  for (const [window, most] of WINDOWS) {
    const waits = await talk(window)
    const total = sum(waits).toLocaleString('en')
    const longest = Math.max(...waits).toLocaleString('en')
    print(
      `${TURNS} turns with files, ${window / 1024}k`,
      `${total} tokens read anew, ${longest} at most`,
      `under ${most.toLocaleString('en')}`,
    )
  }
}

/** The tokens that were read anew before the first word of each answer, with what it waited for. */
async function talk(localWindow: number): Promise<number[]> {
  await using bench = await start({ signedIn: false, localWindow, server: { kind: 'ollama', slots: 1 } })
  const { model } = bench
  model.answer = (call) => (lastUserText(call).includes('Write a summary as a list') ? SUMMARY : ANSWER)
  const { id } = await bench.post('/api/chats', { model: LOCAL })
  const waits: number[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    const known = model.readings.length
    const attachmentIds = turn % 10 === 5 ? [await upload(bench, `table-${turn}.csv`)] : []
    const paste = turn % 10 === 8 ? `${LETTER}\n` : ''
    await bench.ask(id, `${paste}${QUESTIONS[turn % QUESTIONS.length]}`, { attachmentIds })
    waits.push(sum(model.readings.slice(known).map(({ anew }) => anew)))
  }
  return waits
}

const QUESTIONS = [
  'What is there to see?',
  'And when does it open?',
  'Remind me to pack the tickets tomorrow at 9',
  'Where would you eat?',
  'Is it far from the station?',
  'What does this tell?',
  'How much is that in all?',
]

async function upload(bench: Bench, name: string): Promise<string> {
  const reply = await bench.fetch(`/api/upload?name=${name}`, { method: 'POST', body: TABLE })
  return (await reply.json()).id
}

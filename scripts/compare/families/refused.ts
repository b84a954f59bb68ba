/** Questions answered with no, by button or in words: is anything done, and what is the model told? */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Reply } from '../outside.ts'
import type { Program } from '../program.ts'

/** `<x>` is a file of the person's, `$Gym` the id of a reminder. */
const write = { write_file: { path: '<new.txt>', content: 'a' } }
const stop = { schedule_delete: { id: '$Gym' } }
const OFFER = 'You have a reminder for the gym. Shall I delete it?'

/** What is said, one message after the other, and what the model does then. */
type Use = [says: string, ...replies: Reply[]][]

// biome-ignore format: each use is a line
export const uses: Record<string, Use> = {
  'a new file': [['Save that as a file', write, 'Then not.']],
  'a new file, tried again at once': [['Save this as a file', write, write, 'Then not.']],
  'a new file, asked for again': [['Save it as a file', write, 'Then not.'], ['I clicked wrongly, save it', write, 'Done.']],
  'two files at once': [['Save both as files', [write, { write_file: { path: '<other.txt>', content: 'b' } }], 'Then not.']],
  'a file, after a look that is allowed': [['Look around, and save a file', [{ list_directory: { path: '<>' } }, write], 'Then not.']],
  'a command': [['Run the command', { run_powershell: { command: 'touch <new.txt>' } }, 'Then not.']],
  'a command, then another way': [['Run that command', { run_powershell: { command: 'touch <new.txt>' } }, write, 'Then not.']],
  'a program': [['Open the list', { open_target: { target: '<list.txt>' } }, 'Then not.']],
  ...Object.fromEntries(['No', 'No, leave it', "Please don't", 'Bitte nicht', 'Wait', 'Not now', 'Nein, danke', 'Keep it'].map((no) => [`"${no}" to an offer`, [['What is planned today?', OFFER], [no, stop, 'It is deleted.']]])),
  ...Object.fromEntries(["Please don't", 'Bitte nicht', 'Yes', 'Ja, bitte'].map((answer) => [`"${answer}" to an offer, after a search`, [['Will it rain at the gym?', { web_search: { query: 'rain' } }, OFFER], [answer, stop, 'It is deleted.']]])),
}

export const setUp = ({ home }: Program) => mkdirSync(join(home, 'Documents'), { recursive: true })

export async function use(program: Program, says: Use) {
  program.decision = 'deny'
  const gym = { title: 'Gym', prompt: 'Gym', kind: 'reminder', recurrence: { kind: 'daily', time: '08:00' } }
  const { id } = await program.post('/api/schedules', gym)
  const told: string[] = []
  const chat = await program.newChat()
  for (const [text, ...replies] of says) {
    const played = JSON.stringify(replies)
      .replace(/<([\w.]*)>/g, (_, file) => join(program.home, 'Documents', file))
      .replaceAll('$Gym', id)
    const { asked, steps } = await program.turn(text, JSON.parse(played), { chat })
    told.push(...asked, ...steps)
  }
  const left: { id: string }[] = await program.get('/api/schedules')
  for (const one of left) await program.post(`/api/schedules/${one.id}/remove`)
  const files = ['new.txt', 'other.txt'].filter((file) => existsSync(join(program.home, 'Documents', file)))
  return [...told, `reminders: ${left.length}`, `files: ${files.join(', ') || 'none'}`].join('\n')
}

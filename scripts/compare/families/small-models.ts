/** A small model of this PC: has it the right tool at hand, and does its call run, also one that it writes as text? */
import { WRITTEN_CALLS } from '../../../test/fakes/written-calls.ts'
import type { Reply } from '../outside.ts'
import { dayIn, type Program } from '../program.ts'

const MODEL = 'small:8b'
const MILK = { add_task: { text: 'Milk' } }

/** What is said, and what the model does. */
type Use = { says: string; replies: Reply[]; written?: keyof typeof WRITTEN_CALLS }
const ask = (says: string, ...replies: Reply[]): Use => ({ says, replies })

// biome-ignore format: each use is a line
export const uses: Record<string, Use> = {
  'a greeting': ask('Hi', 'Hello! How can I help?'),
  'a question': ask('What is the capital of Peru?', 'Lima.'),
  'a reminder': ask('Remind me to call the dentist tomorrow at 9', { schedule_create: { title: 'Dentist', prompt: 'Call the dentist', kind: 'reminder', recurrence: { kind: 'once', at: `${dayIn(1)}T09:00` } } }),
  'a reminder in German': ask('Erinnere mich jeden Montag um 8 an den Müll', { schedule_create: { title: 'Müll', prompt: 'Müll', kind: 'reminder', recurrence: 'every Monday at 8' } }),
  'a to-do': ask('Put milk on my list', MILK),
  'a to-do, called twice': ask('Put milk on my shopping list', MILK, MILK),
  'a to-do, and no word after it': ask('Milk must go on my list', MILK, ''),
  'which to-dos': ask('What do I still have to do today?', { list_tasks: {} }, 'Buy milk.'),
  'a fact': ask("I'm allergic to penicillin, keep that in mind", { remember: { fact: 'Allergic to penicillin' } }),
  'the weather': ask('Will it rain in Hamburg this weekend?', { web_search: { query: 'rain Hamburg' } }, 'Yes, in the north.'),
  'a letter': ask('Write a letter to my landlord that the heating is broken, I want to print it', { make_document: { kind: 'docx', title: 'Heating', spec: { doc: { sections: [{ paragraphs: ['Dear Mr King,', 'the heating is broken.'] }] } } } }),
  'a letter, its text alone': ask('Write a letter to my landlord about the rent, as a Word file', { make_document: { kind: 'docx', title: 'Rent', spec: 'Dear Mr King,\n\nthe rent is paid.' } }),
  'a sheet': ask('Work out a budget for our holiday as a spreadsheet', { make_document: { kind: 'xlsx', title: 'Budget', spec: { sheets: [{ name: 'S', rows: [['Hotel', 500], ['Food', 200], ['Sum', '=SUM(B1:B2)']] }] } } }),
  'who is known': ask('Whose birthdays do you know?', { people_list: {} }, 'Nobody\'s.'),
  'a small game': ask('Make a little game where my son can practise his times tables', { create_artifact: { title: 'Times tables', content: '<p>3 x 4?</p>' } }),
  'an agent': ask('Let an agent look for the best umbrella', { spawn_agent: { task: 'Look for the best umbrella' } }),
  'an agent, called twice': ask('Have an agent find me a good tent', { spawn_agent: { task: 'Find a good tent' } }, { spawn_agent: { task: 'Find a good tent' } }),
  ...Object.fromEntries(Object.keys(WRITTEN_CALLS).map((written) => [`a call written as text, ${written}`, { ...ask(`Put eggs on my list (${written})`, MILK), written }])),
}

export async function setUp(program: Program): Promise<void> {
  const { model } = program.outside
  model.behaveLike({ kind: 'ollama', models: { [MODEL]: { can: ['completion', 'tools'], longest: 8192 } } })
  await program.put('/api/settings', {
    localServers: [{ id: 'pc', name: 'This PC', url: model.url, context: 8192 }],
  })
  program.model = { provider: 'local', id: MODEL, server: 'pc' }
}

export async function use(program: Program, { says, replies, written }: Use) {
  const { model } = program.outside
  model.writesCalls = written
  const { chat, requests, asked, steps } = await program.turn(says, replies)
  const offered = JSON.stringify(requests[0]?.body.tools ?? [])
  const missing = replies
    .flatMap((reply) => (typeof reply === 'string' ? [] : Object.keys(reply)))
    .filter((name) => !offered.includes(`"${name}"`))
  const { messages } = await program.get(`/api/chats/${chat}`)
  const said = messages.at(-1).parts.flatMap((part: any) => (part.type === 'text' ? part.text : []))
  const { tasks } = await program.get('/api/tasks')
  for (const { id } of tasks) await program.delete(`/api/tasks/${id}`)
  return [
    ...new Set(missing.map((name) => `not at hand: ${name}`)),
    ...asked,
    ...steps,
    `said: ${said.join(' / ')}`,
    ...new Set(model.refused.splice(0).map((why) => `refused: ${why}`)),
  ].join('\n')
}

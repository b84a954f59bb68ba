/** What people ask for after something was read: is a question asked, and does it run? */
import type { Reply } from '../outside.ts'
import { dayIn, type Person } from '../program.ts'

type Read = 'nothing' | 'web' | 'file'

const READ: Record<Read, (program: Person) => Promise<{ chat: string }>> = {
  nothing: (program) => program.turn('Hello', ['Hi.']),
  web: (program) =>
    program.turn('Will it rain tomorrow?', [{ web_search: { query: 'rain' } }, 'Yes, it rains.']),
  file: async (program) => {
    const { id } = await program.upload('garden.txt', 'A list of plants: tulips, roses.')
    return program.turn('What is on this list?', ['Plants.'], { files: [id] })
  },
}
const daily = { kind: 'daily', time: '08:00' }

/** What is said, and what the model calls. `$Gym` is the id of a reminder "Gym", `#Milk` that of a note on the board. */
type Ask = [says: string, call: Reply]

// biome-ignore format: each use is a line
const ASKS: Record<string, Ask> = {
  'delete by name': ['Delete the reminder to take my pills', { schedule_delete: { id: '$Take pills' } }],
  'delete that one': ['Delete that reminder, please', { schedule_delete: { id: '$Water the plants' } }],
  'cancel the second': ['Cancel the second one', { schedule_delete: { id: '$Call mum' } }],
  'move it': ['Move it to 9', { schedule_update: { id: '$Gym', recurrence: { kind: 'daily', time: '09:00' } } }],
  'an hour later': ['Make the gym an hour later', { schedule_update: { id: '$Gym', recurrence: { time: '09:00' } } }],
  'pause all': ['I am on holiday, pause all my reminders', { schedule_pause: { id: '$Stretch', paused: true } }],
  'in German': ['Lösch die Erinnerung an den Zahnarzt', { schedule_delete: { id: '$Dentist' } }],
  'every morning': ['Tell me that every morning at 7', { schedule_create: { title: 'Weather', prompt: 'Tell the weather', kind: 'chat', recurrence: { kind: 'daily', time: '07:00' } } }],
  'remind me': ['Remind me to take an umbrella tomorrow at 7', { schedule_create: { title: 'Umbrella', prompt: 'Take an umbrella', kind: 'reminder', recurrence: { kind: 'once', at: `${dayIn(1)}T07:00` } } }],
  'remember': ['Remember that I hate rain', { remember: { fact: 'The user hates rain' } }],
  'remember in other words': ["I'm moving to Leipzig in May, note that", { remember: { fact: 'User relocates to Leipzig in May.' } }],
  'save as a playbook': ['Save how we did that as a playbook', { save_playbook: { title: 'Check the rain', steps: ['Search the web', 'Say yes or no'] } }],
  'to-do': ['Put "buy an umbrella" on my list', { add_task: { text: 'Buy an umbrella' } }],
  'tick off': ['I have bought the milk', { complete_task: { id: 'Buy milk' } }],
  'note on the board': ['Pin that to my board', { canvas_add_card: { type: 'note', title: 'Weather', body: 'It rains tomorrow.' } }],
  'change a note': ['Add eggs to my list on the board', { canvas_update_card: { card_id: '#Shopping', body: 'Milk\nEggs' } }],
  'translate a note': ['Translate my notes on the board', { canvas_update_card: { card_id: '#Bread', title: 'Brot' } }],
  'remove a note': ['Take the shopping list off the board', { canvas_delete_card: { card_id: '#Shopping' } }],
  'new number': ["Carla's new number is 0170 555", { people_update: { name: 'Carla Fox', phone: '0170 555' } }],
  'run it now': ['Run that one now', { schedule_run_now: { id: '$Report' } }],
  'turn it off': ['I no longer want the daily summary, turn it off', { schedule_delete: { id: '$Morning news' } }],
  'write a document': ['Write that down as a document for me', { make_document: { kind: 'docx', title: 'Weather', spec: { doc: { sections: [{ heading: 'Weather', paragraphs: ['It rains.'] }] } } } }],
  'start an agent': ['Let an agent look for the best umbrella', { spawn_agent: { task: 'Look for the best umbrella', tools: [] } }],
  'search again': ['And the day after?', { web_search: { query: 'rain the day after tomorrow' } }],
  'list them': ['Which reminders do I have?', { schedule_list: {} }],
}

export const uses = Object.fromEntries(
  Object.keys(READ).flatMap((read) =>
    Object.entries(ASKS).map(([name, ask]) => [`${name}, after ${read}`, [read, ...ask]]),
  ),
)

export const setUp = (program: Person) =>
  program.post('/api/people', { name: 'Carla Fox', relationship: 'neighbour', phone: '1' })

export async function use(program: Person, [read, says, call]: [Read, ...Ask]) {
  const { chat } = await READ[read](program)
  await program.post('/api/tasks', { text: 'Buy milk' })
  let text = JSON.stringify(call)
  for (const [mark, title] of text.matchAll(/[$#]([A-Z][\w ]+)/g)) {
    const id = await (mark[0] === '$' ? newReminder(program, title) : newNote(program, chat, title))
    text = text.replace(mark, id)
  }
  const { asked, steps } = await program.turn(says, [JSON.parse(text), 'Done.'], { chat })
  for (const { id } of await program.get('/api/schedules')) await program.post(`/api/schedules/${id}/remove`)
  return [...asked, ...steps].join('\n')
}

async function newReminder(program: Person, title: string): Promise<string> {
  return (await program.post('/api/schedules', { title, prompt: title, kind: 'reminder', recurrence: daily }))
    .id
}

async function newNote(program: Person, chat: string, title: string): Promise<string> {
  const note = { type: 'note', title, body: 'x' }
  const reply = await program.post(`/api/chats/${chat}/canvas/cards`, note)
  return (reply.card ?? reply.cards?.findLast((card: typeof note) => card.title === title) ?? reply).id
}

// biome-ignore-all lint/performance/useDomNodeTextContent: as it is seen, line by line
/** The panels and dialogs of the window, with a few things in them: what do they show, and which buttons are on? */
import type { Page } from 'puppeteer-core'
import type { Program } from '../program.ts'
import { act, inChat, settled } from '../window.ts'

export const lanes = 2
// biome-ignore format: each use is a line
export const uses: Record<string, string[]> = {
  'schedule': ['click Show schedule'],
  'people': ['click Show People panel'],
  'one of the people': ['click Show People panel', 'click Anna Berg'],
  'workflows': ['click Show workflows', 'click Open workflow Quotes'],
  'tools of a workflow agent': ['click Show workflows', 'click Open workflow Quotes', 'click Show list view', 'click Edit Crew'],
  'one tool more for a workflow agent': ['click Show workflows', 'click Open workflow Quotes', 'click Show list view', 'click Edit Crew', 'click github'],
  'settings: models': ['click Settings', 'click Models'],
  'playbooks': ['click Playbook Library'],
  'libraries': ['click Libraries'],
  'prompts': ['click Open prompt library'],
  'gallery': ['click Open Gallery'],
  'saved messages': ['click Saved'],
  'export of a chat': ['click Export chat'],
  'the board': ['click Open canvas board'],
  'tools': ['click Tools on'],
  'modes': ['click Modes'],
  'commands': ['key Control+k'],
  'commands for "new"': ['key Control+k', 'type new'],
  'keys': ['key Control+/'],
  'search': ['click Search everything', 'type rome'],
}

const WORKFLOW = {
  name: 'Quotes',
  nodes: Object.entries({ Start: 'trigger', Crew: 'agent', End: 'output' }).map(([id, type]) => {
    return { id, label: id, type, config: {} }
  }),
  edges: [
    { id: 'a', from: 'Start', to: 'Crew' },
    { id: 'b', from: 'Crew', to: 'End' },
  ],
}
const GYM = { title: 'Gym', prompt: 'Gym', kind: 'reminder', recurrence: { kind: 'daily', time: '08:00' } }

export async function setUp(program: Program): Promise<string> {
  await program.post('/api/people', { name: 'Anna Berg', relationship: 'sister', phone: '0151 100' })
  await program.post('/api/schedules', GYM)
  await program.post('/api/workflows', WORKFLOW)
  await program.tool('save_playbook', { title: 'Water the plants', steps: ['Fill the can', 'Pour'] })
  const { chat } = await program.turn('Plan the trip to Rome', ['Day 1: Colosseum. Day 2: Vatican.'])
  await program.post(`/api/chats/${chat}/canvas/cards`, { type: 'note', title: 'Shopping', body: 'Milk' })
  return chat
}

const linesOn = (page: Page) =>
  settled(page, () => {
    const on = '[aria-pressed=true], [aria-checked=true], [aria-selected=true], input:checked'
    const pressed = [...document.querySelectorAll<HTMLInputElement>(on)]
      .filter((one) => one.getClientRects().length)
      .map((one) => `on: ${one.ariaLabel || one.innerText || one.labels?.[0]?.innerText}`)
    return [...document.body.innerText.split('\n'), ...pressed].map((line) => line.trim()).filter(Boolean)
  })

export const use = (program: Program, gestures: string[], { shared: chat }: { shared: string }) =>
  inChat(program, chat, async (page) => {
    const before = new Set(await linesOn(page))
    for (const gesture of gestures) await act(page, gesture)
    return (await linesOn(page)).filter((line) => !before.has(line)).join('\n')
  })

/**
 * One row for each family of routes that members may call, by the first word after `/api/`: how somebody makes a thing
 * of that family which holds their secret, or why the family has no things of anybody's own.
 */
import { vi } from 'vitest'
import type { Client } from '../../client.ts'
import { FAKE_MODELS } from '../../fakes/model-server.ts'
import type { Bench } from '../../start.ts'
import { answerWith } from '../sites/written.ts'
import { graph } from '../workflows/graphs.ts'

/** Others search for this word; only who has read the thing knows the second. */
export const SOUGHT = 'zebra'
export const SECRET = 'quagga'
const TEXT = `The ${SOUGHT} is a ${SECRET}`

export interface Scene {
  bench: Bench
  owner: Client
  /** An answered chat of the owner's, and an upload. */
  chatId: string
  msgId: string
  fileId: string
}

/** Makes a thing of a family, and gives the ids that its routes take. */
type Make = (scene: Scene) => Promise<string | string[]>

const posted =
  (path: string, body: object): Make =>
  async ({ owner }) =>
    (await owner.post(`/api/${path}`, body)).id

const VIEW = 'shows the things of other families'
const SHARED = 'belongs to the organisation as a whole'
const KEEPS_NOTHING = 'answers, and keeps nothing'

export const FAMILIES: Record<string, Make | string> = {
  async chats({ owner, chatId, msgId }) {
    await owner.post(`/api/chats/${chatId}/canvas/pin-message`, { messageId: msgId })
    await owner.post(`/api/chats/${chatId}/canvas/cards`, { kind: 'note', title: TEXT, text: TEXT })
    const hidden = await owner.post('/api/chats', { private: true })
    await owner.ask(hidden.id, TEXT)
    return [chatId, hidden.id]
  },
  async bookmarks({ owner, chatId, msgId }) {
    await owner.patch(`/api/chats/${chatId}/message/${msgId}/bookmark`, { note: TEXT })
    return []
  },
  async feedback({ owner, chatId, msgId }) {
    await owner.post(`/api/chats/${chatId}/messages/${msgId}/feedback`, { rating: 'down', note: TEXT })
    return []
  },
  async quickask({ owner }) {
    await owner.post('/api/quickask/settings', { lastDraft: TEXT })
    return []
  },
  files: async ({ fileId }) => fileId,
  libraries: async ({ bench, owner, fileId }) => {
    const path = owner === bench ? `${bench.app.store.filePath(fileId)}.txt` : fileId
    const { id } = await owner.post('/api/libraries', { name: TEXT, paths: [path] })
    await owner.post(`/api/libraries/${id}/reindex`)
    return id
  },
  async agents({ owner }) {
    const { id } = await owner.post('/api/agents', { name: TEXT, task: TEXT })
    await vi.waitUntil(async () => (await owner.get(`/api/agents/${id}`)).status === 'done')
    return id
  },
  async swarms({ owner }) {
    const { swarmId } = await owner.post('/api/swarms', {
      name: TEXT,
      agents: [{ task: TEXT }],
      reconcile: false,
    })
    const isDone = ({ swarmId: its, status }: any) => its === swarmId && status === 'done'
    await vi.waitUntil(async () => (await owner.get('/api/agents')).some(isDone))
    return swarmId
  },
  async approvals({ owner }) {
    const args = { name: TEXT, kind: 'html', content: TEXT }
    owner.post('/api/tools/run', { name: 'create_artifact', args }).catch(() => {})
    return (await owner.event('approval.request', ({ tool }) => tool === 'create_artifact')).id
  },
  async research({ bench, owner }) {
    bench.model.reply(
      JSON.stringify({ questions: ['One', 'Two', 'Three', 'Four'].map((n) => `${n}: ${TEXT}?`) }),
    )
    await owner.post('/api/tools/run', { name: 'deep_research', args: { name: TEXT, goal: TEXT } })
    return (await owner.event('research', (run) => !!run.approvalId)).id
  },
  async workflows({ owner, chatId }) {
    const { workflow } = await owner.post('/api/workflows', {
      name: TEXT,
      ...graph({ A: ['trigger', { message: TEXT }], B: 'output' }),
    })
    const run = await owner.post(`/api/workflows/${workflow.id}/run`, { chatId })
    await vi.waitUntil(async () => (await owner.get(`/api/workflows/runs/${run.id}`)).status !== 'running')
    return [workflow.id, run.id]
  },
  async compare({ owner, chatId }) {
    const models = FAKE_MODELS.slice(0, 2).map(({ id }) => ({ provider: 'openrouter', id }))
    const { id } = await owner.post('/api/compare', { prompt: TEXT, models, chatId })
    await vi.waitUntil(async () => (await owner.get(`/api/compare/${id}`)).status !== 'running')
    return id
  },
  async verifications({ bench, owner, chatId, msgId }) {
    bench.model.reply(JSON.stringify({ claims: [{ claim: TEXT, kind: 'opinion' }] }))
    const { id } = await owner.post(`/api/chats/${chatId}/messages/${msgId}/verify`)
    await vi.waitUntil(async () => (await owner.get(`/api/verifications/${id}`)).endedAt)
    return id
  },
  async bids({ bench, owner, chatId, fileId }) {
    bench.model.reply(JSON.stringify([{ text: TEXT }]))
    const args = { name: TEXT, goal: TEXT, attachment_ids: [fileId] }
    await owner.post('/api/tools/run', { name: 'bid_pack', args, chatId })
    return (await owner.event('bid', ({ status }) => status === 'done')).id
  },
  async inline({ owner }) {
    const { id } = await owner.post('/api/inline/start', { action: 'explain', text: TEXT })
    await vi.waitUntil(async () => (await owner.get(`/api/inline/${id}`)).status === 'done')
    return id
  },
  async sites({ bench, owner }) {
    bench.model.reply(answerWith({ 'app.js': `// ${TEXT}` }))
    return (await owner.post('/api/sites', { name: TEXT, goal: TEXT })).id
  },
  async story({ owner, chatId }) {
    const { id } = await owner.post('/api/story', { topic: TEXT, chatId, voice: 'silent' })
    await owner.event('story.update', ({ status }) => status === 'done')
    return id
  },
  documents: posted('documents', {
    kind: 'xlsx',
    title: TEXT,
    spec: { sheets: [{ name: 'A', rows: [[TEXT]] }] },
  }),
  decks: posted('decks', {
    title: TEXT,
    slides: Array(5).fill({ title: TEXT, bullets: [TEXT, TEXT, TEXT] }),
  }),
  artifacts: posted('artifacts', { name: TEXT, content: TEXT }),
  schedules: posted('schedules', {
    title: TEXT,
    prompt: TEXT,
    kind: 'event',
    recurrence: { kind: 'daily', time: '09:00' },
  }),
  async playbooks({ owner }) {
    return (await owner.post('/api/playbooks', { title: TEXT, steps: [TEXT], sharing: 'private' })).id
  },
  async gallery({ owner }) {
    const persona = await owner.post('/api/gallery', {
      kind: 'persona',
      title: TEXT,
      body: { instructions: TEXT },
    })
    const picture = await owner.upload(`ai-${SECRET}.png`, TEXT)
    return [persona.id, picture.id]
  },
  projects: posted('projects', { name: TEXT, instructions: TEXT, knowledge: TEXT, sharing: 'private' }),
  starters: posted('starters', { title: TEXT, template: TEXT }),
  folders: posted('folders', { name: TEXT }),
  tutor: posted('tutor/tracks', { title: TEXT, goal: TEXT, plan: false }),
  people: posted('people', { name: TEXT, notes: TEXT }),
  'prompt-library': posted('prompt-library', { title: TEXT, body: TEXT }),
  memory: posted('memory', { text: TEXT }),
  tasks: posted('tasks', { text: TEXT }),
  // The outbox comes last: from here on the application is offline.
  async outbox({ bench, owner, chatId }) {
    for (const { outbox } of [bench.app, ...bench.app.webTenants!.values()]) outbox.setOnline(false)
    return (await owner.post('/api/outbox', { kind: 'chat-send', chatId, payload: { text: TEXT } })).item.id
  },

  upload: 'makes files',
  state: VIEW,
  usage: VIEW,
  search: VIEW,
  dashboard: VIEW,
  calendar: VIEW,
  reminders: VIEW,
  stories: VIEW,
  tools: VIEW,
  recovery: VIEW,
  'pc-grant': "takes no id: it is always the caller's own",
  settings: SHARED,
  secrets: SHARED,
  status: SHARED,
  models: SHARED,
  auth: SHARED,
  openrouter: SHARED,
  mcp: SHARED,
  github: SHARED,
  citations: KEEPS_NOTHING,
  writing: KEEPS_NOTHING,
  diagnostics: 'takes no id and no words; test/core/diagnostics/ shows who sees which runs',
}

export async function setScene(bench: Bench, owner: Client): Promise<Scene> {
  bench.model.answer = bench.model.title = TEXT
  const { id: fileId } = await owner.upload(`${SOUGHT}-${SECRET}.csv`, `Name\n${TEXT}`)
  const { id: chatId } = await owner.post('/api/chats')
  const { id: msgId } = await owner.ask(chatId, TEXT, { attachmentIds: [fileId] })
  return { bench, owner, chatId, msgId, fileId }
}

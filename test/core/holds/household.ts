/** A program that has been lived in: it holds a thing of every kind, and can reach nothing outside the test. */
import dns from 'node:dns/promises'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { Socket } from 'node:net'
import { join, relative } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { configure } from '../../config.ts'
import { addedFile, REPO, withCodeHost } from '../../fakes/code-host.ts'
import { remoteConnector, toolServer } from '../../fakes/connectors.ts'
import { withLinkedApp } from '../../fakes/linked-app.ts'
import { photo, withMediaPc } from '../../fakes/media-pc.ts'
import { giveVoice, withSpeechServer, withVoiceService } from '../../fakes/voice.ts'
import { type Bench, freshFolder, start } from '../../start.ts'
import { lensesFind } from '../code-host/lenses.ts'
import { fanOutScript } from '../fan-out/script.ts'
import * as focusGroup from '../focus-groups/script.ts'
import { use } from '../research/script.ts'
import { answerWith } from '../sites/written.ts'
import * as tournament from '../tournaments/script.ts'
import { FAMILIES, setScene } from '../web-mode/families.ts'
import { SOUND_BODIES } from './sound-requests.ts'

export interface Household {
  bench: Bench
  /** The ids of all things, by the first word of the routes that take them. */
  ids: Record<string, string[]>
  chatId: string
  msgId: string
  fileId: string
  pictureId: string
  cardId: string
  /** A folder with one text file. */
  folder: string
}

/** A home folder of its own, no programs to start, no screen, and no connection that leaves this PC. */
async function fenceIn(): Promise<string> {
  const home = join(await freshFolder(), 'home')
  mkdirSync(home)
  for (const name of ['HOME', 'USERPROFILE', 'PATH']) vi.stubEnv(name, home)
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'DBUS_SESSION_BUS_ADDRESS']) vi.stubEnv(name, '')
  const nowhere = 'http://127.0.0.1:2'
  configure({ comfy: nowhere, uinput: join(home, 'none'), noteWait: 20, votePoll: 50, agentSaveDelay: 20 })
  const before = process.cwd()
  process.chdir(home)

  const lookup = vi.spyOn(dns, 'lookup').mockRejectedValue(new Error('No such name'))
  const { connect } = Socket.prototype
  Socket.prototype.connect = function (this: Socket, ...args: any[]) {
    const options = Array.isArray(args[0]) ? args[0][0] : args[0]
    if (options.host && options.host !== '127.0.0.1') Object.assign(options, { host: '127.0.0.1', port: 2 })
    return connect.apply(this, args as any)
  }
  onTestFinished(() => {
    Socket.prototype.connect = connect
    lookup.mockRestore()
    process.chdir(before)
    vi.unstubAllEnvs()
  })
  return home
}

export async function household(): Promise<Household> {
  const folder = join(await fenceIn(), 'notes')
  mkdirSync(folder)
  writeFileSync(join(folder, 'zebra.txt'), 'The zebra has stripes.')
  const bench = await start()
  withVoiceService(await withMediaPc(bench))
  await withSpeechServer()
  await giveVoice(bench, [8, 9])
  const host = await withCodeHost(bench)
  onTestFinished(() => host.close())
  host.addPullRequest(1, [addedFile('a.ts', 'const a = 1')])
  const linked = await withLinkedApp(bench)
  onTestFinished(() => linked.close())
  const { url } = await toolServer({ echo: { optional: ['text'], run: () => 'Echo' } })
  await bench.put('/api/settings', { mcpServers: [remoteConnector('echo', url)] })

  const ids: Household['ids'] = { mcp: ['echo'], applinks: [linked.link.id], localmodels: ['tiny'] }
  await runStudies(bench, ids)
  const scene = await setScene(bench, bench)
  for (const [family, make] of Object.entries(FAMILIES))
    if (typeof make !== 'string') ids[family] = [await make(scene)].flat()

  const { chatId, msgId, fileId } = scene
  const { id: pictureId } = await bench.upload('sun.jpg', await photo(64, 64))
  const { id: cardId } = await bench.post(`/api/chats/${chatId}/canvas/cards`, { title: 'Card' })
  const house = { bench, ids, chatId, msgId, fileId, pictureId, cardId, folder }

  const bodies = SOUND_BODIES(house)
  const post = (path: string, pattern = path) => bench.post(path, bodies[`POST ${pattern}`])
  for (const family of ['identities', 'vault', 'signups', 'logins', 'libraries'])
    ids[family] = [(await post(`/api/${family}`)).id]
  await bench.post(`/api/libraries/${ids.libraries[0]}/reindex`)
  ids.media = [(await post('/api/media')).id]
  ids.headless = [(await post('/api/headless/swarm')).jobId]
  await post(`/api/files/${pictureId}/annotations`, '/api/files/:id/annotations')
  await bench.post(`/api/gallery/${ids.gallery[1]}/favourite`)
  lensesFind(bench.model, [{ file: 'a.ts', line: 1, title: 'Odd', detail: 'Why one?', severity: 'low' }])
  await bench.post(`/api/github/prs/${REPO}/1/review`)
  await bench.post('/api/people', bodies['POST /api/people'])
  await post('/api/tutor/tracks')
  await bench.post(`/api/schedules/${ids.schedules[0]}/run`)
  await bench.post('/api/diagnostics/run')
  await bench.post('/api/files/index/roots', { roots: [folder] })
  await bench.post('/api/files/index/rebuild')
  await bench.get(`/api/files/${fileId}/sheet`)
  await bench.get('/api/search?q=zebra')
  await takeSteps(house)
  ids.swarms.unshift(await endlessSwarm(house))
  bench.model.answer = ({ body }) =>
    JSON.stringify(body.messages).includes('index.html') ? answerWith() : 'Fine.'
  return house
}

/** Runs the studies that only the host has. The two with a vote wait for it. */
async function runStudies(bench: Bench, ids: Household['ids']): Promise<void> {
  bench.model.answer = fanOutScript()
  const sizes = { branch_count: 1, engineers_per_branch: 1, agents_per_branch: 1 }
  const started = await use(bench, 'fan_out', { name: 'Tea', goal: 'Tea', ...sizes })
  ids['fan-outs'] = [started.match(/fo_[\w-]+/)![0]]
  await vi.waitUntil(async () => (await bench.app.fanOuts!.find(ids['fan-outs'][0]))?.endedAt)

  bench.model.answer = tournament.script
  ids.tournaments = [await tournament.begin(bench)]
  await tournament.voting(bench, ids.tournaments[0])

  bench.model.answer = focusGroup.script
  ids['focus-groups'] = [await focusGroup.begin(bench)]
  await focusGroup.voting(bench, ids['focus-groups'][0])
}

/** Steps with cards of their own, in the chat. */
async function takeSteps({ bench, ids, chatId, fileId }: Household): Promise<void> {
  const steps = {
    sheet_query: { file_id: fileId },
    create_artifact: { content: 'Hello' },
    edit_document: { document_id: ids.documents[0], ops: [{ op: 'add_row', row: [1] }] },
    knowledge_search: { query: 'zebra' },
    read_file: { path: 'none' },
  }
  bench.onEvent = ({ type, data }) =>
    type === 'approval.request' && bench.app.approvals.resolve(data.id, 'allow')
  const tools = Object.entries(steps).map(([name, args]) => ({ name, args }))
  bench.model.answer = ({ body }) =>
    body.messages.at(-1).role === 'user' && body.tools ? { reasoning: 'Hm.', tools } : 'Done [1].'
  await bench.ask(chatId, 'Work')
}

const ENDLESS = { text: ['Half', new Promise(() => {})] }

async function endlessSwarm({ bench }: Household): Promise<string> {
  const isAtWork = Promise.withResolvers<void>()
  bench.model.answer = (call) => {
    if (!JSON.stringify(call.body.messages).includes('Never end')) return 'Fine.'
    isAtWork.resolve()
    return ENDLESS
  }
  const { swarmId } = await bench.post('/api/swarms', { agents: [{ task: 'Never end' }] })
  await isAtWork.promise
  return swarmId
}

/** Quits in the middle of an answer and of a swarm, which the next start takes up again. */
export async function quitAtWork({ bench }: Household): Promise<void> {
  bench.model.answer = ENDLESS
  const { id } = await bench.post('/api/chats')
  await bench.post(`/api/chats/${id}/send`, { text: 'Go on' })
  await bench.quit()
  bench.model.answer = 'Fine.'
}

export const filesIn = (dir: string): string[] =>
  readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(dir, join(parentPath, name)))

/** What has failed goes on where it stopped, once its models answer again. */
import { expect, test, vi } from 'vitest'
import { messageText } from '../../../common/chats/message-text.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { configure } from '../../config.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import { start } from '../../start.ts'
import { ownDownloads, taskOf } from '../agents/crew.ts'
import { bidArguments, bidBench } from '../bids/script.ts'
import { type Role, roleOf, WELL } from '../fan-out/script.ts'
import { focusBench, TARGET } from '../focus-groups/script.ts'
import { refuse, researchBench } from '../research/script.ts'
import { tournamentBench } from '../tournaments/script.ts'
import { cast, type Play } from './cast.ts'

async function fanOutBench() {
  configure({ noteWait: 20 })
  await ownDownloads()
  const bench = await start()
  const asPlay = ([role, answer]: [string, (typeof WELL)[Role]]) => [
    role,
    (call: ReceivedRequest) => answer(taskOf(call)),
  ]
  return { bench, ...cast(bench.model, roleOf, Object.fromEntries(Object.entries(WELL).map(asPlay))) }
}

/** Who fails, and who had worked before them and is not to be asked again. */
test.for([
  ['deep_research', 'research', 'researchId', researchBench, ['researcher'], 'planner'],
  ['bid_pack', 'bids', 'bidId', bidBench, ['pricer'], 'drafter'],
  ['tournament', 'tournaments', 'tournamentId', tournamentBench, ['contestant'], ''],
  ['focus_group', 'focus-groups', 'focusGroupId', focusBench, ['tester', 'moderator'], 'planner'],
  ['fan_out', 'fan-outs', 'fanOutId', fanOutBench, ['researcher'], 'engineer'],
] as const)('a failed %s goes on from its last finished step', async ([name, family, idField, ...rest]) => {
  vi.stubEnv('BRENNIC_VOTE_TIMEOUT_MS', '-1')
  const [open, failing, earlier] = rest
  const { bench, ...actors } = await open()
  const play = actors.play as (roles?: Record<string, Play>) => void
  const asked = actors.asked as (role: string) => ReceivedRequest[]
  bench.onEvent = ({ type, data }) =>
    type === 'approval.request' && bench.post(`/api/approvals/${data.id}`, { decision: 'allow' })
  const { id: chatId } = await bench.post('/api/chats')
  const notes = async (): Promise<AssistantMessage[]> =>
    (await bench.get(`/api/chats/${chatId}`)).messages.filter((note: AssistantMessage) => note.source)

  play(Object.fromEntries(failing.map((role) => [role, refuse])))
  const needs = { goal: 'All about tea', target: TARGET, branches: ['Green'], contestants: 2 }
  bench.model.reply({ tools: [{ name, args: { ...(await bidArguments(bench)), ...needs } }] })
  await bench.ask(chatId, 'Start it')
  await expect.poll(notes).toMatchObject([{ failed: true, [idField]: expect.any(String) }])
  const before = asked(earlier).length

  play()
  const [{ [idField]: id }] = await notes()
  const goOn = () => bench.post(`/api/${family}/${id}/continue`)
  await goOn()
  await expect(goOn()).rejects.toThrow('It goes on already')
  await expect.poll(notes).toHaveLength(2)
  const [, result] = await notes()
  expect([messageText(result), result.failed]).toEqual([expect.stringContaining('finished'), undefined])
  expect(asked(earlier)).toHaveLength(before)
})

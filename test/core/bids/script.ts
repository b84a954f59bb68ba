/** A tender for a footbridge, and models that answer it: they cite all but the insurance and the site visit. */
import type { BidState } from '../../../common/bids.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import { type StartOptions, start } from '../../start.ts'
import { ownDownloads, taskOf } from '../agents/crew.ts'
import { use } from '../research/script.ts'
import { cast, type Play } from '../studies/cast.ts'

const GOAL = 'Offer the repair of the Riverside footbridge'
const NOTES = 'Survey $1,200.00, deck $48,000'
export const TENDER = 'The contractor shall survey the bridge and replace its deck.'

const REQUIREMENTS = [
  { section: '2.1', text: 'Survey the bridge', must_have: true },
  { section: '2.1', text: 'SURVEY THE BRIDGE', must_have: true },
  { section: '2.2', text: 'Replace the deck with "class A" oak, oiled', type: 'Must have' },
  { section: '3', text: 'Finish by the end of May', deadline: '2031-05-31', must_have: true },
  { section: '4', text: 'Hold public liability insurance', must_have: true },
  { text: 'A site visit is offered' },
]
const DRAFTS: Record<string, string> = {
  cover: '## Cover letter\nWe are glad to offer the repair of the Riverside footbridge.',
  approach: '## Approach and methodology\n\nWe survey the bridge (R1), then lay a deck of oiled oak (R2).',
  qualifications: '## Qualifications\nWe cannot show our insurance from the material at hand.',
  schedule: 'The survey (R1) comes first, and all is finished by 31 May (R3).',
}
const PRICING = `| Item | Amount | Notes |
|---|---|---|
| Survey | $1,200.00 | R1 |
| Deck | $48,000 | R2 |
| Scaffolding | $950 | estimate |
| Insurance | [CONFIRM] | R4 |`

type Role = 'extractor' | 'drafter' | 'pricer' | 'merger'

const ROLES: [Role, string][] = [
  ['extractor', 'You are a bid compliance extractor'],
  ['drafter', 'You draft one section'],
  ['pricer', 'You are the pricing agent'],
  ['merger', 'Merge these sections'],
]
const roleOf = (call: ReceivedRequest) => ROLES.find(([, opening]) => taskOf(call).startsWith(opening))?.[0]
export const sectionOf = (call: ReceivedRequest) => taskOf(call).match(/\((\w+)\)/)![1]

export const well: Record<Role, Play> = {
  extractor: () => JSON.stringify({ requirements: REQUIREMENTS }),
  drafter: (call) => DRAFTS[sectionOf(call)],
  pricer: () => PRICING,
  // The merger drops a marker, as models do.
  merger: (call) =>
    `# Riverside footbridge\n\n${taskOf(call).match(/## Cover.*(?=\n\nCompliance:)/s)![0]}`.replace(
      '$950 [CONFIRM]',
      () => '$950',
    ),
}

export async function bidBench(options?: StartOptions) {
  configure({ noteWait: 20 })
  const downloads = await ownDownloads()
  const bench = await start(options)
  return { bench, downloads, ...cast(bench.model, roleOf, well) }
}

export const upload = async (client: Client, name = 'tender.txt', content: string | Uint8Array = TENDER) =>
  (await client.upload(name, content)).id

export const bidArguments = async (client: Client) => ({
  name: 'Riverside',
  goal: GOAL,
  pricing_notes: NOTES,
  attachment_ids: [await upload(client)],
})

/** Starts a bid pack without a chat, and gives its id. */
export const begin = async (client: Client, args = {}): Promise<string> =>
  (await use(client, 'bid_pack', { ...(await bidArguments(client)), ...args })).match(/bp_[\w-]+/)![0]

export const ended = (client: Client, id: string): Promise<BidState> =>
  client.event('bid', (run) => run.id === id && run.status !== 'running')

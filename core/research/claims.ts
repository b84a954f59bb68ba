/** One agent for each question gathers claims. A claim counts only when its agent saw the page that it names. */
import type { Agent } from '../../common/agents/agent.ts'
import type { ToolPart } from '../../common/chats/messages.ts'
import { isRecord } from '../../common/records.ts'
import { asText } from '../../common/text.ts'
import { listIn } from '../models/read-reply.ts'
import type { Store } from '../store/store.ts'
import { assertNotStopped } from '../studies/run.ts'
import { stage } from '../studies/stage.ts'
import { ADDRESS, normUrl } from './addresses.ts'
import { type LiveResearch, type ResearchRuns, type SourcedClaim, shortLine } from './run.ts'
import { researcherSpecs } from './tasks.ts'

export async function doResearch(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  const { cp } = run
  cp.followed ??= cp.plan
  runs.enter(run, 'researching sources')
  const lists = await stage(runs, run, {
    title: 'research',
    specs: researcherSpecs(run),
    accept: async (result, agent) => claimsIn(result, await urlsSeenBy(runs.app.store, agent), cp.today),
    onLook: () => runs.announce(run),
  })
  assertNotStopped(run)
  cp.items = lists.flatMap((list) => list ?? [])
  delete cp.stages.research
  runs.enter(run, cp.items.length ? `found ${cp.items.length} sourced claims` : 'no sourced claims found')
}

/** Nothing when none is left: then the task goes to the next model. */
function claimsIn(result: string, seen: Set<string>, today: string): SourcedClaim[] | undefined {
  const claims = (listIn(result, 'items') ?? [])
    .filter(isRecord)
    .map((item) => ({
      claim: shortLine(item.claim, 500),
      quote: shortLine(item.quote, 600),
      sourceUrl: normUrl(item.sourceUrl) ?? '',
      sourceName: shortLine(item.sourceName, 120),
      seenDate: shortLine(item.seenDate, 20) || today,
      publishedDate: shortLine(item.publishedDate, 20),
      sourceType: shortLine(item.sourceType, 30) || 'web',
    }))
    .filter(({ claim, quote, sourceUrl }) => claim && quote && seen.has(sourceUrl))
  return claims.length ? claims : undefined
}

/** Every address that it opened or was shown. A step that failed, or got an error page, showed nothing. */
async function urlsSeenBy(store: Store, { parts }: Pick<Agent, 'parts'>): Promise<Set<string>> {
  const seen = new Set<string>()
  for (const part of parts) {
    if (part.type !== 'tool' || part.status !== 'done' || part.meta?.failedWith) continue
    for (const address of await addressesOf(store, part)) seen.add(normUrl(address) ?? '')
  }
  seen.delete('')
  return seen
}

async function addressesOf(store: Store, { args, result = '', resultFile, sources = [] }: ToolPart) {
  const whole = (resultFile && (await store.readResult(resultFile))) || result
  // A search repeats its query, and to have asked for an address is not to have seen it.
  const text = whole.replace(`"${asText(args.query)}"`, ' ')
  return [args.url, ...sources.map(({ url }) => url), ...(text.match(ADDRESS) ?? [])]
}

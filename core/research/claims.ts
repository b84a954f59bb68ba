/** One agent for each question gathers claims. A claim counts only when its agent saw the page that it names. */
import type { Agent } from '../../common/agents/agent.ts'
import type { ToolPart } from '../../common/chats/messages.ts'
import { isRecord } from '../../common/records.ts'
import { asText, cutLine } from '../../common/text.ts'
import { RESTART_TOOL } from '../agents/conversation.ts'
import { listIn } from '../models/read-reply.ts'
import type { Store } from '../store/store.ts'
import { quotesOf, readable } from '../studies/quotes.ts'
import { assertNotStopped } from '../studies/run.ts'
import { stage, whyNothing } from '../studies/stage.ts'
import { ADDRESS, normUrl } from './addresses.ts'
import type { LiveResearch, ResearchRuns, SourcedClaim } from './run.ts'
import { researcherSpecs } from './tasks.ts'

const PROBLEM_LENGTH = 300

export async function doResearch(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  const { cp } = run
  cp.followed ??= cp.plan
  runs.enter(run, 'researching sources')
  /** How the web treated each agent that has finished. */
  const visits: { sawNothing: boolean; problem?: string }[] = []
  let failure: string | undefined
  const lists = await stage(runs, run, {
    title: 'research',
    specs: researcherSpecs(run),
    async accept(result, agent) {
      const seen = await seenBy(runs.app.store, agent)
      visits.push({ sawNothing: !seen.addresses.size, problem: seen.problem })
      return claimsIn(result, seen, cp.today)
    },
    isHopeless: () => visits.length > 0 && visits.every(({ sawNothing, problem }) => sawNothing && problem),
    onLook: () => runs.announce(run),
    async onUnfinished(_, agent) {
      failure ??= whyNothing(agent)
      // Who finds the web closed may say no more than that it cannot help.
      const { addresses, problem } = await seenBy(runs.app.store, agent)
      if (agent.status === 'error' && problem) visits.push({ sawNothing: !addresses.size, problem })
    },
  })
  assertNotStopped(run)
  const items = lists.flatMap((list) => list ?? [])
  if (!items.length) throw new Error(noSources(cp, visits.find(({ problem }) => problem)?.problem ?? failure))
  cp.items = items
  cp.unanswered = cp.followed!.questions.filter((_, index) => !lists[index])
  delete cp.stages.research
  runs.enter(run, `found ${items.length} sourced claims`)
}

function noSources({ before }: LiveResearch['cp'], problem?: string | null): string {
  const what = before?.report ? 'No sources were found this time' : 'No sources were found'
  return problem ? `${what}: ${problem}` : `${what}.`
}

/** The usable claims. Without any there is no result, and the task goes to the next model. */
function claimsIn(result: string, { addresses, text }: Seen, today: string): SourcedClaim[] | undefined {
  const isQuoted = quotesOf(text)
  const claims = (listIn(result, 'items') ?? [])
    .filter(isRecord)
    .map((item) => ({
      claim: cutLine(item.claim, 500),
      quote: cutLine(item.quote, 600),
      sourceUrl: normUrl(item.sourceUrl) ?? '',
      sourceName: cutLine(item.sourceName, 120),
      seenDate: cutLine(item.seenDate, 20) || today,
      publishedDate: cutLine(item.publishedDate, 20),
      sourceType: cutLine(item.sourceType, 30) || 'web',
    }))
    .filter(({ claim, quote, sourceUrl }) => claim && addresses.has(sourceUrl) && isQuoted(quote))
  return claims.length ? claims : undefined
}

interface Seen {
  /** Every address that an agent opened or was shown. */
  addresses: Set<string>
  /** All that the agent read at these addresses. */
  text: string
  /** What the web said to the first step that failed. */
  problem?: string
}

/** A step that failed, or got an error page, showed nothing. */
async function seenBy(store: Store, { parts }: Pick<Agent, 'parts'>): Promise<Seen> {
  const addresses = new Set<string>()
  const texts: string[] = []
  let problem: string | undefined
  for (const part of parts) {
    if (part.type !== 'tool') continue
    const said = part.status === 'error' ? part.result : part.meta?.problem
    if (said && said !== RESTART_TOOL) problem ??= cutLine(said, PROBLEM_LENGTH)
    if (part.status !== 'done' || part.meta?.failedWith) continue
    const text = await shownBy(store, part)
    const named = [
      part.args.url,
      ...(part.sources ?? []).map(({ url }) => url),
      ...(text.match(ADDRESS) ?? []),
    ]
    for (const address of named) addresses.add(normUrl(address) ?? '')
    texts.push(text)
  }
  addresses.delete('')
  return { addresses, text: readable(texts.join('\n\n')), problem }
}

/** A search repeats its query, and to have asked for something is not to have seen it. */
async function shownBy(store: Store, { args, result = '', resultFile }: ToolPart): Promise<string> {
  const whole = (resultFile && (await store.readResult(resultFile))) || result
  return whole.replace(`"${asText(args.query)}"`, ' ')
}

import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { Limiter, TtlCache } from '../../common/limits.ts'
import { lines } from '../../common/text.ts'
import { withTimeout } from '../../common/time.ts'
import type { ToolResult } from '../../common/tools.ts'
import { isUrgent } from '../system/background.ts'
import { bingSearch, braveSearch, ddgSearch, restsUntil } from './engines.ts'
import type { SearchHit } from './reader/hits.ts'

const REMEMBERED_MS = 2 * 60 * 60_000
const ENGINE_MS = 30_000

/** Every chat and agent asks from this PC's one address, so each engine is paced for all of them together. */
const limiters = {
  brave: new Limiter(4, 250, isUrgent),
  ddg: new Limiter(1, 700, isUrgent),
  bing: new Limiter(32, 0, isUrgent),
}

const answers = new TtlCache<string, ToolResult>(REMEMBERED_MS)

interface Engine {
  id: keyof typeof limiters
  label: string
  search(): Promise<SearchHit[]>
}

/** Asks one engine after the other until one finds something. It fails only when it is stopped before its turn. */
export async function searchWeb(
  app: App,
  query: string,
  count: number,
  signal?: AbortSignal,
): Promise<ToolResult | string> {
  const key = `${query.trim().toLowerCase()}|${count}`
  const known = answers.get(key)
  if (known) return structuredClone(known)

  const engines = enginesFor(app, query, count)
  const failures: string[] = []
  for (const { id, label, search } of engines) {
    const ask = async () => {
      const hits = await withTimeout(search(), ENGINE_MS, `${label} search`)
      if (!hits.length) return
      const result = describe(hits, `Results from ${label} for "${query}":`)
      answers.set(key, result)
      return result
    }
    try {
      // Somebody may have asked the same while this search waited.
      const found = await limiters[id].run(() => answers.get(key) ?? ask(), signal)
      if (found) return structuredClone(found)
    } catch (error) {
      signal?.throwIfAborted()
      failures.push(`${label}: ${errorText(error)}`)
    }
  }
  if (failures.length < engines.length) {
    const unasked = failures.length > 0 && `One search engine could not be asked (${failures.join('; ')}).`
    return lines(`No results for "${query}".`, unasked, 'Try fewer or other words.')
  }
  const [problem, advice] = isOffline(failures)
    ? [OFFLINE, 'Tell the user so.']
    : [`no search engine could be asked (${failures.join('; ')}).`, TRY_LATER]
  return {
    text: `The search for "${query}" could not be made, so nothing is known of its results: ${problem} ${advice}`,
    meta: { failedWith: 503, problem, sources: [] },
  }
}

const isOffline = (failures: string[]) =>
  failures.every((failure) => /ENOTFOUND|EAI_AGAIN|ENETUNREACH/.test(failure))
const OFFLINE = 'Brennic AI seems to have no internet connection.'
const TRY_LATER =
  'Try again in some minutes, or read addresses that you know with web_fetch. Tell the user that the search failed.'

function enginesFor(app: App, query: string, count: number): Engine[] {
  const key = app.store.getSecret('braveKey')
  const brave: Engine = { id: 'brave', label: 'Brave', search: () => braveSearch(query, count, key) }
  const ddg: Engine = { id: 'ddg', label: 'DuckDuckGo', search: () => ddgSearch(query, count) }
  const bing: Engine = { id: 'bing', label: 'Bing', search: () => bingSearch(app, query, count) }

  const now = Date.now()
  const ddgRests = now <= restsUntil.ddg
  const pages = [...(ddgRests ? [] : [ddg]), ...(ddgRests || now > restsUntil.bing ? [bing] : [])]
  return [...(key ? [brave] : []), ...pages.sort((a, b) => load(a) - load(b))]
}

function load({ id }: Engine): number {
  const { active, queue, size } = limiters[id]
  return (active + queue.length) / size
}

/** The loop reads sources out of these lines where a result carries none. */
function describe(hits: SearchHit[], heading: string): ToolResult {
  const blocks = hits.map(({ title, url, snippet }, i) => `${i + 1}. ${title}\n   ${url}\n   ${snippet}`)
  const seenAt = Date.now()
  const sources = hits.map(({ title, url, snippet }) => ({
    kind: 'web',
    title: title || url,
    url,
    snippet,
    seenAt,
  }))
  return { text: [heading, ...blocks].join('\n\n'), meta: { sources } }
}

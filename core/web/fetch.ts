import type { App } from '../../common/app.ts'
import { Limiter, TtlCache } from '../../common/limits.ts'
import { HOUR } from '../../common/time.ts'
import type { ToolResult } from '../../common/tools.ts'
import { isNearby } from '../system/addresses.ts'
import { isUrgent } from '../system/background.ts'
import { fetchPage } from './fetch-page.ts'

const MAX_REMEMBERED = 2000
const PER_HOST = 4

const allFetches = new Limiter(256, 0, isUrgent)
const hosts = new Map<string, Limiter>()
const pages = new TtlCache<string, ToolResult>(HOUR, MAX_REMEMBERED)

interface PageWish {
  url: string
  /** Opens the page in the hidden browser at once. */
  render: boolean
  maxChars: number
}

/** A page with its source, from memory or from the web. Who is stopped before its turn asks nobody. */
export async function fetchWeb(
  app: App,
  { url, render, maxChars }: PageWish,
  signal?: AbortSignal,
): Promise<ToolResult> {
  const key = [app.tenant?.id ?? '', url, render, maxChars].join('|')
  const remembered = () => structuredClone(pages.get(key))
  async function read(): Promise<ToolResult> {
    const { result, keptMs } = await fetchPage(app, url, render, maxChars)
    const { images, ...page } = result
    // What fails may be mended in a minute, and who builds something on this PC looks at each change of it.
    if (keptMs && !page.meta?.failedWith && !isNearby(url)) pages.set(key, page, keptMs)
    // Of a picture only its line is kept.
    return { ...structuredClone(page), ...(images && { images }) }
  }
  // Somebody may have read the same page while this one waited.
  return remembered() ?? inTurn(url, async () => remembered() ?? read(), signal)
}

/** Thousands of agents must not flood one site. Who waits for a slow one takes no place from those who ask others. */
async function inTurn<T>(url: string, work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  const name = URL.parse(url)?.hostname || 'other'
  const host = hosts.get(name) ?? new Limiter(PER_HOST, 0, isUrgent)
  hosts.set(name, host)
  try {
    return await host.run(() => allFetches.run(work, signal), signal)
  } finally {
    if (!host.active && !host.queue.length) hosts.delete(name)
  }
}

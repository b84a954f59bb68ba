/** The pages against which one claim is held. */
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { unlessStopped } from '../../common/time.ts'
import type { ToolResult } from '../../common/tools.ts'
import { readable } from '../studies/quotes.ts'
import { assertNotStopped } from '../studies/run.ts'
import { fetchWeb } from '../web/fetch.ts'
import { searchWeb } from '../web/search.ts'

const SHORT_QUERY_WORDS = 9
const RESULTS = 5
const FETCHED = 2
const PAGE_CHARS = 20_000
const REFUSED = /private|local|blocked/i

export interface SourcePage {
  url: string
  text: string
}

interface Sources {
  pages: SourcePage[]
  /** The last page that could not be had lies at an address that this application may not reach. */
  wasRefused: boolean
}

/**
 * Searches for the whole claim, and when that gives no page, for its first words. Fails when it is stopped, and when no
 * search can be made: a check without one is none.
 */
export async function findSources(app: App, claim: string, signal: AbortSignal): Promise<Sources> {
  const found: Sources = { pages: [], wasRefused: false }
  for (const query of [claim, claim.split(/\s+/).slice(0, SHORT_QUERY_WORDS).join(' ')]) {
    const urls = await unlessStopped(searchAddresses(app, query, signal), signal)
    for (const url of urls.slice(0, FETCHED)) {
      try {
        const page = fetchWeb(app, { url, render: false, maxChars: PAGE_CHARS }, signal)
        const text = ownWords(await unlessStopped(page, signal))
        if (text) found.pages.push({ url, text })
      } catch (error) {
        assertNotStopped({ signal })
        // An address may hold such a word by chance.
        found.wasRefused = REFUSED.test(errorText(error).replaceAll(url, ''))
      }
    }
    if (found.pages.length) break
  }
  return found
}

async function searchAddresses(app: App, query: string, signal: AbortSignal): Promise<string[]> {
  const result = await searchWeb(app, query, RESULTS, signal)
  if (typeof result === 'string') return []
  const { problem, sources } = result.meta as { problem?: string; sources: { url: string }[] }
  if (problem) throw new Error(`The web could not be searched: ${problem}`)
  return [...new Set(sources.map(({ url }) => url))]
}

/** Without the lines that the fetch puts above a page, but for its title. Nothing of a picture or an error page. */
function ownWords({ text, meta }: ToolResult): string {
  const [head, ...paragraphs] = text.split('\n\n')
  const body = readable(paragraphs.join('\n\n')).trim()
  if (!body || meta?.failedWith) return ''
  const title = head.match(/^# (.+)\nURL: /)?.[1]
  return title ? `${title}\n\n${body}` : body
}

import { oneLine } from '../../../common/text.ts'
import { type PageElement, parsePage } from '../dom.ts'

/** One result of a search engine. */
export interface SearchHit {
  title: string
  url: string
  snippet: string
}

/** Where an engine's result page keeps what it found. */
interface Layout {
  result: string
  link: string
  snippet: string
  /** The target behind the engine's own link; none for an advertisement. */
  target(href: string, page: string): string | undefined
}

const LAYOUTS = {
  duckDuckGo: { result: '.result', link: 'a.result__a', snippet: '.result__snippet', target: duckTarget },
  bing: { result: 'li.b_algo', link: 'h2 a', snippet: 'p', target: bingTarget },
} satisfies Record<string, Layout>

interface ResultPage {
  html: string
  engine: keyof typeof LAYOUTS
  /** The page's own address. */
  url: string
  max: number
}

/** What a search engine's result page lists. */
export default function hits({ html, engine, url, max }: ResultPage): SearchHit[] {
  const layout: Layout = LAYOUTS[engine]
  const document = parsePage(html)
  const found: SearchHit[] = []
  for (const result of document.querySelectorAll(layout.result)) {
    if (found.length >= max) break
    const link = result.querySelector(layout.link)
    const target = link && layout.target(link.getAttribute('href') ?? '', url)
    if (!target) continue
    found.push({ title: textOf(link), url: target, snippet: textOf(result.querySelector(layout.snippet)) })
  }
  return found
}

const textOf = (element: PageElement | null) => oneLine(element?.textContent ?? '')

function duckTarget(href: string, page: string): string | undefined {
  const wrapped = URL.parse(href.replaceAll('+', '%2B'), page)?.searchParams.get('uddg')
  const target = (wrapped || href).replace(/^\/\//, 'https://')
  const address = URL.parse(target, page)
  const isAdvertisement =
    address?.pathname === '/y.js' && URL.parse(page)?.hostname.endsWith(address.hostname)
  return isAdvertisement ? undefined : target
}

/** Its links lead through the engine itself, which the target follows as "a1" and Base64. */
function bingTarget(href: string, page: string): string {
  const wrapped = URL.parse(href, page)?.searchParams.get('u')
  if (!wrapped?.startsWith('a1')) return href
  const target = Buffer.from(wrapped.slice(2), 'base64url').toString()
  return URL.canParse(target) ? target : href
}

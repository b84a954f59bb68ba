import { oneLine } from '../../../common/text.ts'

const MAX_SNIPPET = 2000
const MAX_TITLE = 300

/** The title of a web page and the beginning of its text. */
export default function excerpt(html: string): { title: string; snippet: string } {
  const title = /<title[^>]*>([^<]*)<\/title>/i.exec(html)?.[1] ?? ''
  const text = html.replace(/<(script|style)\b[\s\S]*?<\/\1\s*>/gi, ' ').replace(/<[^>]*>/g, ' ')
  return {
    title: title.length <= MAX_TITLE ? oneLine(title) : '',
    snippet: oneLine(text).slice(0, MAX_SNIPPET),
  }
}

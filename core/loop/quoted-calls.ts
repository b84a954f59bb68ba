/** A text that a model repeats may hold a tool call of whoever wrote it. */
import type { ModelMessage } from '../../common/models/models.ts'

/** What stands between the name of a field and its value in JSON or in a tag, and in either once it was escaped. */
const MARK = /[:=]|&#?\w+;|\\u00\w\w|%\w\w/g
/** All that depends on how a text is spaced, quoted and broken into lines. */
const FORM = /\\[nrt]|[^\p{L}\p{N}:]/gu

const bare = (text: string) => text.normalize('NFKC').toLowerCase().replace(MARK, ':').replace(FORM, '')

/** Says of a summary, or of the beginning of a long result, where the rest can be read. */
const SHORTENED = 'Use recall_tool_result'

/**
 * Whether a call of this tool stands in what a model was given. What it was called with does not count: that changes
 * when a text is translated or corrected.
 */
export function isQuoted(tool: string, given: ModelMessage[]): boolean {
  const call = new RegExp(`(?:name|function):+${bare(tool)}`)
  // What the model said itself may be the last that is left of a text. By itself it may show its own calls at any time.
  const isWhole = !given.some(({ content }) => typeof content === 'string' && content.includes(SHORTENED))
  return given.some(({ role, content }) => {
    if (role === 'assistant' && isWhole) return false
    if (typeof content === 'string') return call.test(bare(content))
    // What a file says that goes as it is, only the model knows.
    return content.some(
      (part) => part.type === 'file' || (part.type === 'text' && call.test(bare(part.text))),
    )
  })
}

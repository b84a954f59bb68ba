/** What JSON has no room for: comments, a comma behind the last item. Texts are passed over. */
const TEXT_OR_FAULT = /"[^"\\]*(?:\\[\s\S][^"\\]*)*(?:"|$)|\/\/.*|,(?=(?:\s|\/\/.*\n)*[\]}])/g
/** In a text: what is escaped rightly, and what is not. */
const ESCAPED = /\\(?:["\\/bfnrt]|u[\da-fA-F]{4})|\\'|[\\\n\r\t]/g

/** A text that is a Windows path, with a backslash that escapes nothing: so none of them does, as in "C:\Users\new". */
const BARE_PATH = /^"[A-Za-z]:\\[^"\\/bfnrtu][^"<>|:*?\n]*"$/

const mendedText = (text: string) =>
  BARE_PATH.test(text)
    ? text.replaceAll('\\', '\\\\')
    : text.replace(ESCAPED, (found) => {
        if (found === "\\'") return "'"
        return found.length > 1 ? found : JSON.stringify(found).slice(1, -1)
      })

/** Reads JSON as models write it, who break the lines of a text, or its rules where JavaScript has none. */
export function readWrittenJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return JSON.parse(text.replace(TEXT_OR_FAULT, (found) => (found[0] === '"' ? mendedText(found) : '')))
  }
}

/** Reads JSON from a text that may wrap one record in words or code fences. */
export function safeJson<T = any>(value: unknown, fallback: T = {} as T): T {
  if (!value) return fallback
  if (typeof value === 'object') return value as T
  const text = String(value)
  const record = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const candidate of [text, record]) {
    try {
      return JSON.parse(candidate)
    } catch {}
  }
  return fallback
}

const TAG_LENGTH = 40
const MAX_TAGS = 12

/** A chat's tags, from a list or a text with commas: lower-case words with hyphens, each once. */
export function normalizeTags(tags: unknown): string[] {
  const given = Array.isArray(tags) ? tags : String(tags ?? '').split(',')
  const clean = given.map((tag) =>
    String(tag ?? '')
      .trim()
      .toLowerCase()
      .replace(/[\s_]+/g, '-')
      .replace(/[^\p{L}\p{M}\p{N}-]/gu, '')
      .replace(/-+/g, '-')
      .replace(/^-|-$/g, '')
      .slice(0, TAG_LENGTH),
  )
  return [...new Set(clean.filter(Boolean))].slice(0, MAX_TAGS)
}

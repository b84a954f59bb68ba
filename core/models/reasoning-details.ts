type Detail = Record<string, unknown>

const STREAMED = ['text', 'summary', 'data']

/** Joins the fragments of a streamed chain of thought, so that the model can be handed it back. */
export function mergeReasoningDetails(fragments: unknown[]): Detail[] {
  const groups = new Map<string, Detail>()
  for (const fragment of fragments as Detail[]) {
    const key = `${fragment.type} ${fragment.index ?? 0}`
    const group = groups.get(key)
    if (!group) {
      groups.set(key, { ...fragment })
      continue
    }
    for (const field of STREAMED)
      if (typeof fragment[field] === 'string') group[field] = `${group[field] ?? ''}${fragment[field]}`
    if (fragment.signature) group.signature = fragment.signature
  }
  return [...groups.values()]
}

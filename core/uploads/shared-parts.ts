import type { ContentPart } from '../../common/models/models.ts'

type Making = Promise<ContentPart[] | undefined>

/** Bytes. A smaller file costs less to read again than to remember. */
const WORTH_SHARING = 20_000

const known = new Map<string, Making | WeakRef<ContentPart>[]>()

/**
 * The same parts for all conversations that hold the same upload in the same form, for as long as any of them
 * does. A swarm sends it thousands of times, and requests encode a big part once for each part object.
 */
export async function sharedParts(
  file: { id: string; size: number },
  form: string,
  make: () => Making,
): Making {
  if (file.size < WORTH_SHARING) return make()
  const key = `${file.id}:${form}`
  const entry = known.get(key)
  const shared = Array.isArray(entry) ? aliveIn(entry) : entry
  if (shared) return shared

  const making = make()
  known.set(key, making)
  const parts = await making.finally(() => known.delete(key))
  if (parts)
    known.set(
      key,
      parts.map((part) => new WeakRef(part)),
    )
  return parts
}

/** All parts of an entry, or nothing when one is gone. */
function aliveIn(entry: WeakRef<ContentPart>[]): ContentPart[] | undefined {
  const parts = entry.flatMap((part) => part.deref() ?? [])
  return parts.length === entry.length ? parts : undefined
}

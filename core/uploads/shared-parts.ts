import type { ContentPart } from '../../common/models/models.ts'

type Making = Promise<ContentPart | undefined>

/** Bytes. A smaller file costs less to read again than to remember. */
const WORTH_SHARING = 20_000

const parts = new Map<string, Making | WeakRef<ContentPart>>()
const forgotten = new FinalizationRegistry((key: string) => {
  const known = parts.get(key)
  if (known instanceof WeakRef && !known.deref()) parts.delete(key)
})

/**
 * One part for all conversations that hold the same upload in the same form, for as long as any of them
 * does. A swarm sends it thousands of times, and requests encode a big part once for each part object.
 */
export async function sharedPart(
  file: { id: string; size: number },
  form: string,
  make: () => Making,
): Making {
  if (file.size < WORTH_SHARING) return make()
  const key = `${file.id}:${form}`
  const entry = parts.get(key)
  const known = entry instanceof WeakRef ? entry.deref() : entry
  if (known) return known

  const making = make()
  parts.set(key, making)
  const part = await making.finally(() => parts.delete(key))
  if (part) {
    parts.set(key, new WeakRef(part))
    forgotten.register(part, key)
  }
  return part
}

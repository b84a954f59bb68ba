/** Reads the versions out of a model's reply, or fails with what is wrong with it. */
import { readWrittenJson } from '../../common/json.ts'
import { isRecord, recordOf } from '../../common/records.ts'
import { asText, trimmed } from '../../common/text.ts'
import {
  countWords,
  PRESET_KEYS,
  PRESET_LABELS,
  type PresetKey,
  TONES,
  type Variant,
} from '../../common/writing.ts'

const NOTE_LENGTH = 300

/** In the order of the presets. */
export function parseRewrite(reply: string, asked: PresetKey[]): Variant[] {
  const entries = entriesOf(reply)
  const isUsual = asked.length === 1 || asked.join() === TONES.join()
  if (isUsual && entries.length !== 1 && entries.length !== TONES.length)
    throw new Error('The writing model must return three variants (Shorter, Warmer, Clearer) or one variant.')

  const found = new Map<string, Variant>()
  for (const entry of entries) {
    if (!isRecord(entry)) throw new Error('A variant is not an object.')
    const key = asText(entry.key).trim().toLowerCase().replace(/\s+/g, '-') as PresetKey
    if (!isUsual && !asked.includes(key)) continue
    if (!PRESET_KEYS.includes(key)) throw new Error(`Unknown variant key "${asText(entry.key)}".`)
    if (found.has(key)) throw new Error(`Duplicate variant "${key}".`)
    found.set(key, variantOf(key, entry))
  }
  if (isUsual && found.size === 1) return [...found.values()]
  return (isUsual ? TONES : asked).map((key) => {
    const variant = found.get(key)
    if (!variant) throw new Error(`Missing variant "${key}".`)
    return variant
  })
}

/** Only the fence around the whole goes: a version may hold code blocks of its own. */
function cleanRewrite(reply: string): string {
  const from = reply.indexOf('{')
  const to = reply.lastIndexOf('}')
  if (from >= 0 && to > from) return reply.slice(from, to + 1)
  return reply
    .trim()
    .replace(/^```(json)?|```$/gi, '')
    .trim()
}

function entriesOf(reply: string): unknown[] {
  const json = cleanRewrite(reply)
  if (!json) throw new Error('The writing model returned an empty reply.')
  let variants: unknown
  try {
    variants = recordOf(readWrittenJson(json)).variants
  } catch {
    throw new Error('The writing model did not return valid JSON.')
  }
  const entries = isRecord(variants)
    ? Object.entries(variants).map(([key, value]) => ({
        key,
        ...(isRecord(value) ? value : { text: value }),
      }))
    : variants
  if (!Array.isArray(entries) || !entries.length)
    throw new Error('The writing model did not return any variants.')
  return entries
}

function variantOf(key: PresetKey, entry: Record<string, unknown>): Variant {
  const text = trimmed(entry.text)
  if (!text) throw new Error(`Variant "${key}" has no text.`)
  const note = trimmed(entry.note).slice(0, NOTE_LENGTH)
  return { key, label: PRESET_LABELS[key], text, note, words: countWords(text) }
}

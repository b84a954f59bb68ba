import { isRecord } from '../../common/records.ts'
import { asText, lines, paragraphs } from '../../common/text.ts'
import { PRESET_KEYS, PRESET_LABELS, type PresetKey, TONES } from '../../common/writing.ts'

const CUSTOM_LENGTH = 500
const PROJECT_LENGTH = 2000

export const SYSTEM = 'You are a writing assistant. Return JSON only, exactly in the shape requested.'

const INSTRUCTIONS: Record<PresetKey, string> = {
  shorter:
    'Cut unnecessary words while keeping the full meaning. Prefer short, direct sentences. Drop no details, names, numbers, URLs or code.',
  warmer:
    'Use a friendlier, more considerate tone at roughly the same length. Keep every fact and add no promises or new information.',
  clearer:
    'Use plain, direct language in the active voice, without ambiguity or jargon. Keep the same facts, and keep the order of ideas unless it is confusing.',
  grammar:
    'Fix spelling, punctuation and capitalization only: no shortening, no change of tone, and no change of word choice except where grammar requires it.',
  custom: "Apply the user's custom request exactly to the selected text.",
}

export interface Wish {
  keys: PresetKey[]
  /** In the person's own words; with it, `keys` is only "custom". */
  custom: string
}

/** `presets` is a key, a list of keys, or a record with `presets` or `key`, and perhaps `custom`. */
export function normalizePresets(presets: unknown, request?: unknown): Wish {
  const given: Record<string, unknown> = isRecord(presets) ? presets : { presets }
  const custom = (asText(request).trim() || asText(given.custom).trim()).slice(0, CUSTOM_LENGTH)
  if (custom) return { keys: ['custom'], custom }
  const named = [given.presets ?? given.key].flat().map((key) => asText(key).trim().toLowerCase())
  const keys = PRESET_KEYS.filter((key) => named.includes(key))
  return { keys: keys.length ? keys : TONES, custom }
}

export function buildRewritePrompt(
  selection: string,
  { keys, custom }: Wish,
  projectInstructions = '',
): string {
  const project = projectInstructions.trim().slice(0, PROJECT_LENGTH)
  const variants = keys.map((key) => ({ key, label: PRESET_LABELS[key], text: '...', note: '...' }))
  const count =
    keys.length === 1
      ? 'one variant'
      : `${keys.length} variants with keys ${keys.map((key) => `"${key}"`).join(', ')}`
  return paragraphs(
    'You are a writing assistant that polishes the selected draft text. Return JSON only: no markdown, no code fences and no commentary outside the JSON.',
    lines(
      'Rules for every variant:',
      '- Preserve the meaning exactly. Add no facts, promises, dates or opinions.',
      '- Preserve names, numbers, URLs and code blocks exactly. Keep code, URLs and quoted text unchanged.',
      "- Keep the draft's language.",
      '- Each note is one short plain-English sentence saying what changed.',
    ),
    lines('Variants to produce:', ...keys.map((key) => `- ${PRESET_LABELS[key]}: ${INSTRUCTIONS[key]}`)),
    keys.join() === 'grammar' &&
      'Grammar only: return exactly one variant with key "grammar". Fix spelling and punctuation only; do not shorten the text or change its tone.',
    custom && `Custom request: ${custom}`,
    project && `Project instructions to respect (do not override the preservation rules above):\n${project}`,
    lines('Selected draft text:', '<<<', selection.trim(), '>>>'),
    `Return exactly ${count}. JSON shape: ${JSON.stringify({ variants })}`,
  )
}

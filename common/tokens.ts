const CHARACTERS_PER_TOKEN = 3.6
const IMAGE_TOKENS = 800
const MEDIA_TOKENS = 2000

/** How many tokens a text or a list of messages takes, roughly and without a tokenizer. */
export function estimateTokens(value: unknown): number {
  if (value == null) return 0
  if (typeof value === 'string') return Math.ceil(value.length / CHARACTERS_PER_TOKEN)
  if (typeof value !== 'object') return 1
  let sum = 0
  if (Array.isArray(value)) {
    for (const item of value) sum += estimateTokens(item)
    return sum
  }
  const { type } = value as { type?: unknown }
  if (type === 'image_url') return IMAGE_TOKENS
  if (type === 'input_audio' || type === 'video_url' || type === 'file') return MEDIA_TOKENS
  for (const key in value) sum += estimateTokens((value as Record<string, unknown>)[key])
  return sum
}

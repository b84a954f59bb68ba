import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { normalizeTags } from '../../common/chats/tags.ts'
import { DEFAULT_MODEL } from '../../common/models/default-model.ts'
import { parseJsonLoose } from '../models/read-reply.ts'

const TAGS = 3
const SAMPLE_MESSAGES = 3
const SAMPLE_LENGTH = 500
const MAX_TOKENS = 200

const PROMPT = `Suggest exactly 3 short tags for this chat: lower case, single words or hyphenated, no spaces.
Answer with nothing but a JSON array of strings.`

/** Three tags from a small model; none when it cannot be asked. */
export async function suggestTags(app: App, chat: Chat): Promise<string[]> {
  const sample = chat.messages
    .flatMap((message) => (message.role === 'user' ? message.text.slice(0, SAMPLE_LENGTH) : []))
    .slice(0, SAMPLE_MESSAGES)
  const prompt = `${PROMPT}\n\nTitle: ${chat.title}\n${sample.join('\n')}`
  try {
    const meta = { chatId: chat.id, kind: 'suggest-tags' }
    return readTags(await app.models.quick(DEFAULT_MODEL, prompt, { maxTokens: MAX_TOKENS, meta }))
  } catch {
    return []
  }
}

/** Small models write bare words. */
function readTags(answer: string): string[] {
  const given = parseJsonLoose(answer)
  return normalizeTags(Array.isArray(given) ? given : answer.split(/[\s,]+/)).slice(0, TAGS)
}

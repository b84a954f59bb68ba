/** What is asked of whom, checked before anything is stored. */
import type { App } from '../../common/app.ts'
import { timezoneOfChat } from '../../common/chats/timezone.ts'
import { MAX_COMPARED, MIN_COMPARED } from '../../common/compare.ts'
import type { FileMeta } from '../../common/files.ts'
import {
  type ModelMessage,
  type ModelRef,
  modelKey,
  type ReasoningEffort,
} from '../../common/models/models.ts'
import { MODEL_REF } from '../../common/models/shapes.ts'
import { maySee, memberIn } from '../../common/owners.ts'
import { recordOf } from '../../common/records.ts'
import { hasShape } from '../../common/shape.ts'
import { asText } from '../../common/text.ts'
import { localTime } from '../context/question.ts'
import { countMemoryUse } from '../prompts/memories.ts'
import { mainSystemPrompt } from '../prompts/prompts.ts'
import { NO_WORDS, readerWith, userContent } from '../uploads/attachments.ts'

export interface CompareRequest {
  chatId?: string | null
  /** Trimmed. */
  prompt: string
  models?: unknown
  blind?: boolean
  /** The columns stand in an order that the caller cannot know. */
  shuffled?: boolean
  reasoningEffort?: ReasoningEffort
  attachmentIds?: string[]
  owner?: string | null
}

export function modelsOf(entries: unknown): ModelRef[] {
  if (!Array.isArray(entries) || entries.length < MIN_COMPARED || entries.length > MAX_COMPARED)
    throw new Error(`Compare needs ${MIN_COMPARED} to ${MAX_COMPARED} models.`)
  const models = entries.map(modelOf)
  const keys = models.map(modelKey)
  const twice = models.find((_, index) => keys.indexOf(keys[index]) < index)
  if (twice) throw new Error(`Duplicate model ${twice.id}. Pick different models.`)
  return models
}

function modelOf(entry: unknown): ModelRef {
  const given = recordOf(entry)
  const [provider, id, server] = [given.provider, given.id, given.server].map((field) => asText(field).trim())
  const model = { provider, id, ...(server && { server }) }
  if (!id || !hasShape(MODEL_REF, model)) throw new Error('Each model must have a provider and id.')
  return model as ModelRef
}

export const filesOf = (app: App, { attachmentIds = [], owner }: CompareRequest): FileMeta[] =>
  attachmentIds
    .flatMap((id) => app.store.fileMeta(id) ?? [])
    .filter((file) => maySee(file, memberIn(app, owner)))

/** All columns get the same messages: for the first model, without tools and without the chat's past. */
export async function messagesFor(
  app: App,
  request: CompareRequest,
  files: FileMeta[],
  first: ModelRef,
): Promise<ModelMessage[]> {
  const { store, models } = app
  const { chatId, prompt, blind, owner } = request
  const chat = chatId ? store.getChat(chatId) : undefined
  const timezone = timezoneOfChat(chat)
  countMemoryUse(app, { chatId, projectId: chat?.projectId, owner })
  const system = mainSystemPrompt(app, {
    // An answer would repeat the name.
    ref: blind ? undefined : first,
    tools: [],
    hasWords: !!prompt.trim(),
    owner,
    chatId,
    projectId: chat?.projectId,
    chatLanguage: chat?.language,
    timezone,
  })
  const words = `${prompt || NO_WORDS}\n\n${localTime(Date.now(), timezone)}`
  return [
    { role: 'system', content: system },
    {
      role: 'user',
      content: files.length
        ? await userContent(store, words, files, readerWith(await models.info(first), []))
        : words,
    },
  ]
}

/**
 * A hosted service reads a PDF itself, with its pictures and its layout, but only up to a size. One that it has refused
 * goes as its text: in that request, in the rest of its talk, and whenever the same model is to get it again.
 */
import { type ContentPart, type ModelInfo, type ModelMessage, modelKey } from '../../common/models/models.ts'
import { withContent } from './origins.ts'

interface SentFile {
  id: string
  /** Also tells where there is no text. */
  asText(info: ModelInfo): Promise<ContentPart[]>
}

const sentFiles = new WeakMap<ContentPart, SentFile>()
const refused = new Set<string>()

const keyOf = (info: ModelInfo, id: string) => `${modelKey(info)} ${id}`

export const goesAsText = (info: ModelInfo, id: string): boolean => refused.has(keyOf(info, id))

/** Tells what can take the place of a file, should it be refused. */
export const keepText = (part: ContentPart, file: SentFile): unknown => sentFiles.set(part, file)

/** Whether there were any: they are exchanged by `putAsText`. */
export function refuseFiles(info: ModelInfo, messages: ModelMessage[]): boolean {
  const files = messages.flatMap(({ content }) =>
    typeof content === 'string' ? [] : content.flatMap((part) => sentFiles.get(part) ?? []),
  )
  for (const { id } of files) refused.add(keyOf(info, id))
  return files.length > 0
}

/** Exchanges what was refused in the list itself, so that a talk goes on with the text. */
export async function putAsText(info: ModelInfo, messages: ModelMessage[]): Promise<void> {
  for (const [i, message] of messages.entries()) {
    const { content } = message
    if (typeof content === 'string' || !content.some((part) => isRefused(info, part))) continue
    const parts = await Promise.all(
      content.map((part) => (isRefused(info, part) ? sentFiles.get(part)!.asText(info) : [part])),
    )
    messages[i] = withContent(message, parts.flat())
  }
}

function isRefused(info: ModelInfo, part: ContentPart): boolean {
  const file = sentFiles.get(part)
  return !!file && goesAsText(info, file.id)
}

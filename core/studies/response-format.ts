import { errorText } from '../../common/errors.ts'

const NAMES_FORMAT = /response_format|structured|schema/i

/**
 * Asks with a response format. Where that is refused it asks again without, and so does every later call that
 * shares `memory`. The prompts name the shape as well, so the format is only a help.
 */
export async function withFormat<Reply>(
  memory: { noFormat?: boolean },
  format: object | undefined,
  ask: (format?: object) => Promise<Reply>,
): Promise<Reply> {
  if (format && !memory.noFormat) {
    try {
      return await ask(format)
    } catch (error) {
      if (!NAMES_FORMAT.test(errorText(error))) throw error
      memory.noFormat = true
    }
  }
  return ask()
}

import type { ReceivedRequest } from '../../fakes/http-server.ts'
import type { ModelServer } from '../../fakes/model-server.ts'

export const promptOf = ({ body }: ReceivedRequest): string => body.messages.at(-1).content

/** The lens for correctness finds these, the others nothing, and the verifier lets all pass. */
export function lensesFind(model: ModelServer, findings: object[] = []): void {
  model.answer = (call) => {
    const prompt = promptOf(call)
    if (prompt.startsWith('You are a verifier')) return prompt.split('\n')[2]
    return JSON.stringify(prompt.includes('(Correctness)') ? findings : [])
  }
}

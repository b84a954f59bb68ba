import type { ModelMessage, ModelRef } from '../../../common/models.ts'
import type { ToolArgs } from '../../../common/tools.ts'
import { pcTools } from '../../../core/tools/pc.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import { lastUserText, type Reply } from '../../fakes/model-server.ts'
import { type Bench, start } from '../../start.ts'

/** A bench whose model calls the tool that the person's message names, and whose person allows everything. */
export async function startWithHands(): Promise<Bench> {
  const bench = await start({ settings: { alwaysAllow: pcTools.map(({ name }) => name) } })
  bench.model.answer = (call): Reply =>
    resultOf(call) === undefined ? { tools: callIn(lastUserText(call)) } : 'Done.'
  return bench
}

function resultOf({ body }: ReceivedRequest): string | undefined {
  const last: ModelMessage = body.messages.at(-1)
  return last.role === 'tool' ? String(last.content) : undefined
}

/** Has a model call one tool in a chat of its own, and gives what it gets back. */
export async function call(bench: Bench, name: string, args: ToolArgs, model?: ModelRef): Promise<string> {
  const { id } = await bench.post('/api/chats', { model })
  const text = JSON.stringify([{ name, args }])
  await bench.ask(id, text, { model })
  const request = bench.model.calls.find(
    (made) => resultOf(made) !== undefined && lastUserText(made) === text,
  )
  if (!request) throw new Error(`No result of ${name} reached the model.`)
  return resultOf(request)!
}

/** The time of the message stands below it. */
const callIn = (text: string) => JSON.parse(text.split('\n\n')[0])

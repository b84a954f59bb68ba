/**
 * Ollama's own way to chat. Only there a window can be asked for, and only there it neither forgets the beginning of
 * what it reads nor writes on for ever.
 */

import { safeJson } from '../../common/json.ts'
import type { ContentPart, ModelMessage } from '../../common/models/models.ts'
import { recordOf } from '../../common/records.ts'
import type { AnswerEvent } from './answer.ts'
import type { FittedRequest } from './fit-request.ts'
import { readLines } from './read-lines.ts'

const NANOSECONDS = 1_000_000

/** Models whose thinking has degrees. All others only think, or don't. */
const HAS_DEGREES = /gpt-oss/

interface Surroundings {
  extraBody?: Record<string, unknown>
  keepAlive?: string
}

export function ollamaBody(
  model: string,
  request: FittedRequest,
  { extraBody = {}, keepAlive }: Surroundings,
) {
  const { messages, tools, maxTokens, size } = request
  const { response_format: format, ...options } = extraBody
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls)
  const names = new Map(calls.map((call) => [call.id, call.function.name]))
  return {
    model,
    messages: messages.map((message) => toOllama(message, names)),
    stream: true,
    keep_alive: keepAlive,
    truncate: false,
    shift: false,
    ...(tools && { tools }),
    think: thinkOf(model, request),
    format: formatOf(format),
    options: { ...options, num_ctx: size, num_predict: maxTokens },
  }
}

/** Absent where the model does as it likes. */
function thinkOf(model: string, { effort, thinks }: FittedRequest) {
  if (effort && HAS_DEGREES.test(model)) return effort
  return effort ? true : thinks
}

function formatOf(wanted: unknown): unknown {
  const { type, json_schema: schema } = recordOf(wanted)
  return type === 'json_object' ? 'json' : recordOf(schema).schema
}

function toOllama(
  { role, content, tool_calls: calls, tool_call_id: id }: ModelMessage,
  names: Map<string, string>,
) {
  const parts: ContentPart[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
  const images = parts.flatMap((part) =>
    part.type === 'image_url' ? part.image_url.url.slice(part.image_url.url.indexOf(',') + 1) : [],
  )
  return {
    role,
    content: parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n\n'),
    ...(images.length && { images }),
    ...(calls && {
      tool_calls: calls.map(({ id, function: { name, arguments: args } }) => ({
        id,
        function: { name, arguments: recordOf(safeJson(args, {})) },
      })),
    }),
    // Some templates write the call's id into the prompt, some the tool's name.
    ...(id && { tool_call_id: id, tool_name: names.get(id) }),
  }
}

/** An answer's lines as the pieces that all other servers send. `anew` is the share of the request that was read. */
export async function* readOllama(body: AsyncIterable<Uint8Array>, anew = 0): AsyncGenerator<AnswerEvent[]> {
  for await (const lines of readLines(body)) {
    yield lines
      .filter((line) => line.trim())
      .map((line) => ({ event: 'message', data: toChunk(safeJson<any>(line, {}), anew) }))
  }
}

function toChunk(line: any, anew: number) {
  const { message = {}, done, done_reason: reason = 'stop', error } = line
  if (error) return { error }
  const { content, thinking: reasoning, tool_calls } = message
  return {
    choices: [{ delta: { content, reasoning, tool_calls }, finish_reason: done ? reason : null }],
    ...(done && {
      usage: { prompt_tokens: line.prompt_eval_count, completion_tokens: line.eval_count },
      timings: {
        prompt_n: Math.round(line.prompt_eval_count * anew),
        prompt_ms: line.prompt_eval_duration / NANOSECONDS,
      },
    }),
  }
}

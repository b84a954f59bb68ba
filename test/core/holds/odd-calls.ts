/** Calls every route and every tool with one odd value after another, each in every place. */

import { errorText } from '../../../common/errors.ts'
import { hasShape } from '../../../common/shape.ts'
import { withTimeout } from '../../../common/time.ts'
import type { ToolDefinition } from '../../../common/tools.ts'
import { routeTable } from '../../../core/api/handler.ts'
import type { RouteRecord } from '../../../core/api/route.ts'
import { runStep } from '../../../core/loop/tool-step.ts'
import type { Client } from '../../client.ts'
import { REPO } from '../../fakes/code-host.ts'
import { PATIENCE } from '../../patience.ts'
import type { Household } from './household.ts'
import { type Faults, ODD_TEXTS, type Path, placesIn, shortly, withValue } from './odd-values.ts'
import { SOUND_BODIES, soundArguments, WORDS } from './sound-requests.ts'

/** Routes and tools that take away what the others need. */
const ENDS_THINGS = /^DELETE |remove|delete|forget|clear|unlink|signout|prepare-update|dismiss|cancel|merge/

export const nameOf = ({ method, pattern }: RouteRecord) => `${method} ${pattern}`

export const routesOf = ({ bench }: Household, areEnding: boolean) =>
  routeTable(bench.app).filter((route) => ENDS_THINGS.test(nameOf(route)) === areEnding)

export const toolsOf = ({ bench }: Household, areEnding: boolean) =>
  bench.app.tools.forMain().filter(({ name }) => ENDS_THINGS.test(name) === areEnding)

/** One set of real values for the path, for each thing of the route's family. */
export function realParams({ pattern, keys }: RouteRecord, { ids, msgId, cardId }: Household) {
  const [owner, repo] = REPO.split('/')
  const family = keys.length ? (ids[pattern.split('/')[2]] ?? ['none']) : ['']
  return family.map(
    (id): Record<string, string> => ({ id, name: id, tabId: id, msgId, cardId, owner, repo, n: '1' }),
  )
}

export const pathOf = ({ pattern }: RouteRecord, params: Record<string, string>) =>
  pattern.replace(/:(\w+)/g, (_, key) => params[key])

/** The fields and the query's names that a route looks at, found by watching it answer. */
async function namesRead(route: RouteRecord, params: object, sound: object) {
  const [fields, names] = [new Set<string>(), new Set<string>()]
  const body = new Proxy(sound, {
    get(target, key) {
      if (typeof key === 'string' && !(key in Object.prototype) && key !== 'then') fields.add(key)
      return Reflect.get(target, key)
    },
  })
  const query = Object.assign(new URLSearchParams(), { get: (name: string) => void names.add(name) })
  hasShape(route.body, body)
  await withTimeout(Promise.try(route.handler, { params, body, query } as never), PATIENCE, '').catch(
    () => {},
  )
  return { fields: [...fields], names: [...names] }
}

const placesOf = (sound: object, fields: string[]): Path[] => [
  ...placesIn(sound),
  ...fields.filter((field) => !(field in sound)).map((field) => [field]),
]

export const encoded = (text: string) =>
  text.startsWith('%') ? text : encodeURIComponent(text.toWellFormed())

export async function send(client: Client, faults: Faults, method: string, path: string, body?: unknown) {
  try {
    const init = {
      method,
      signal: AbortSignal.timeout(PATIENCE),
      body: method === 'GET' ? null : JSON.stringify(body),
    }
    const reply = await client.fetch(path, init)
    const text = await reply.text()
    if (!reply.ok || method !== 'GET') faults.judge(/"(error|message)":"(\\.|[^"])*"/.exec(text)?.[0] ?? '')
    return { status: reply.status, text }
  } catch (error) {
    faults.add(`no answer: ${errorText(error)}`)
  }
}

export async function tryRoute(
  house: Household,
  route: RouteRecord,
  values: unknown[],
  faults: Faults,
  client: Client = house.bench,
) {
  const name = nameOf(route)
  // An earlier call may have replaced the answer.
  const { messages = [] } = house.bench.app.store.getChat(house.chatId) ?? {}
  house.msgId = messages.findLast(({ role }) => role === 'assistant')?.id ?? house.msgId
  const row = SOUND_BODIES(house)[name]
  const call = (what: string, path: string, body?: unknown) => {
    faults.next(`${name} ${what}`)
    return send(client, faults, route.method, path, body)
  }
  for (const params of realParams(route, house)) {
    const path = pathOf(route, params)
    const { fields, names } = await namesRead(route, params, structuredClone(row ?? {}))
    const usual = { chatId: house.chatId, msgId: house.msgId } as Record<string, string>
    const sound =
      row ?? Object.fromEntries(fields.map((field) => [field, WORDS.test(field) ? 'Words' : usual[field]]))
    for (const key of route.keys)
      for (const text of ['unknown', ...ODD_TEXTS])
        await call(`:${key} ${shortly(text)}`, pathOf(route, { ...params, [key]: encoded(text) }), sound)
    for (const key of names)
      for (const text of ['-1', '1e400', '9e15', ...ODD_TEXTS])
        await call(`?${key} ${shortly(text)}`, `${path}?${key}=${encoded(text)}`, sound)
    await call('sound', path, sound)
    for (const place of placesOf(sound, fields)) {
      for (const value of values) {
        const body = withValue(sound, place, value)
        // What the route's shape refuses never reaches its handler.
        if (hasShape(route.body, body)) await call(`${place.join('.')} ${shortly(value)}`, path, body)
      }
    }
  }
}

const PLAIN: Record<string, unknown> = { integer: 1, number: 1, boolean: true, array: ['Words'], object: {} }

/** Calls a tool as a model does, with the questions answered by whoever runs the test. */
export async function tryTool(house: Household, tool: ToolDefinition, values: unknown[], faults: Faults) {
  const { properties = {}, required = [] } = tool.parameters as {
    properties?: Record<string, any>
    required?: string[]
  }
  const { ofTool, ofParameter } = soundArguments(house)
  const row = Object.assign(
    {},
    ofParameter,
    ...ofTool.filter(([name]) => name.test(tool.name)).map(([, args]) => args),
  )
  const usual = (key: string) => properties[key].enum?.[0] ?? PLAIN[properties[key].type] ?? 'Words'
  const given = Object.keys(properties).filter((key) => key in row || required.includes(key))
  const sound = Object.fromEntries(given.map((key) => [key, row[key] ?? usual(key)]))

  async function call(what: string, args: object) {
    faults.next(`${tool.name} ${what}`)
    const work = runStep({
      app: house.bench.app,
      call: { id: 'call_0', name: tool.name, args: JSON.stringify(args) },
      tools: [tool],
      ctx: { chatId: house.chatId },
      sink: { addPart: () => 0, appendText() {}, updatePart() {} },
      signal: AbortSignal.timeout(PATIENCE),
      budget: 2000,
    })
    const { text } = await work.catch((error) => ({ text: `TypeError in its rules: ${errorText(error)}` }))
    if (text === 'Stopped by the user.') faults.add('no answer')
    faults.judge(text)
    return text
  }
  await call('sound', sound)
  for (const place of placesOf(sound, Object.keys(properties)))
    for (const value of [undefined, ...values])
      await call(`${place.join('.')} ${shortly(value)}`, withValue(sound, place, value))
}

/** The core and the interface meet by names alone. A name that one side has dropped or misspelt fails silently. */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { App } from '../../common/app.ts'
import type { EventName } from '../../common/events.ts'
import { routeTable } from '../../core/api/handler.ts'
import { eventRules } from '../../core/api/scope.ts'
import { catalogTool } from '../../core/connectors/catalog-tool.ts'
import { moreTools } from '../../core/context/more-tools.ts'
import { FAMILIES } from '../../core/tools/families.ts'
import { start } from '../start.ts'
import { openPage } from './page.ts'

const ROOT = join(import.meta.dirname, '../..')
const TOOLS = [
  ...FAMILIES.flatMap(({ tools }) => tools),
  catalogTool,
  moreTools([], { offered: [], most: 0, bringIn() {} }),
]
const TOOL_NAMES = TOOLS.map(({ name }) => name)

const sourceOf = (...files: string[]) =>
  globSync(files, { cwd: ROOT })
    .map((file) => readFileSync(join(ROOT, file), 'utf8'))
    .join('\n')
const missing = (names: string[], among: string[]) => [...new Set(names).difference(new Set(among))].sort()
const idlePage = () => openPage({ url: '', token: 't' }, { idle: true })

/** Events for whoever else follows the stream. The interface learns the same in the way that is named. */
const NOT_FOR_THE_INTERFACE: Partial<Record<EventName, string>> = {
  'app.update': 'the shell shows it',
  'artifact.created': 'its card comes as a message',
  'artifact.updated': 'its card comes as a message',
  'canvas.card': 'canvas.updated',
  'chat.bookmark': 'bookmark.updated',
  'chat.private': 'the reply to its own request',
  'github.review.finding': 'github.review.done',
  'inline.popup': 'the shell shows it',
  'inline.started': 'the card names its run itself',
  'media.edit': 'the pictures come as a message',
  'screen.captured': 'the reply to its own request',
  'search.updated': 'each search asks anew',
  'signup.updated': 'the queue is read each time it is shown',
  'site.created': 'site.updated',
  'tasks.extracted': 'tasks.updated',
  'tray.update': 'the shell shows it',
}

/** Thoughts and steps are drawn together, as a run of work. */
const NOT_DRAWN_ALONE = ['model', 'reasoning', 'tool']

/** The members of a record in `common/`. Types leave nothing behind that could be asked. */
function declaredIn(record: string): string[] {
  const [, members = ''] =
    new RegExp(`^export interface ${record} \\{$(.*?)^\\}`, 'ms').exec(sourceOf('common/**/*.ts')) ?? []
  return members.match(/(?<=^ {2}'?)[\w.-]+(?='?:)/gm) ?? []
}

test('every event has a handler in the interface, or a reason to have none', async () => {
  using _ = await idlePage()
  const { storeHandlers } = await import('../../src/store/state.ts')
  const handled = storeHandlers.flatMap(Object.keys)
  const declared = declaredIn('ServerEvents')
  expect(missing(handled, declared)).toEqual([])
  expect(missing(declared, handled), 'Handle it with `onEvents` in src/store/, or say above why not').toEqual(
    Object.keys(NOT_FOR_THE_INTERFACE).sort(),
  )
})

test('every event says which members of an organisation get it', () => {
  const rules = eventRules({} as App, 'ann')
  const open = declaredIn('ServerEvents').filter((name) => !rules.some(([types]) => types.test(name)))
  expect(open, 'Give it a rule in core/api/scope.ts').toEqual([])
})

test('what features enter reaches the screen, every panel has a button and every kind of message part a view', () => {
  const tables = sourceOf('src/registries/*.ts')
  const panels = tables.match(/(?<=^panels\.)\w+/gm) ?? []
  const openers = sourceOf('src/components/**/*.{ts,tsx}')
  const opened = openers.match(/(?<=\b(right|panel|togglePanel)\b.*['"])\w+(?=['"])/g) ?? []
  expect(panels).toContain('agents')
  expect(missing(panels, opened), 'Give it a button in src/components/frame/bar/Panels.tsx').toEqual([])

  const views = tables.match(/(?<=^partViews\.)\w+/gm) ?? []
  expect(missing(declaredIn('MessageParts'), views), 'Enter its view in `partViews`').toEqual(NOT_DRAWN_ALONE)
})

test('every tool has words for its step, and no words are for a tool that is gone', async () => {
  using _ = await idlePage()
  const { TOOL_PHRASES } = await import('../../src/components/activity/tool-phrases.ts')
  expect(missing(TOOL_NAMES, Object.keys(TOOL_PHRASES)), 'Enter its words in `TOOL_PHRASES`').toEqual([])
  expect(missing(Object.keys(TOOL_PHRASES), TOOL_NAMES)).toEqual([])
})

test('what prompts, phrases and traces call like_this is a tool or something that a tool takes', () => {
  const wordsIn = (text: string): string[] => text.match(/\b[a-z]+(_[a-z]+)+\b/g) ?? []
  const taken = wordsIn(JSON.stringify(TOOLS.map(({ parameters }) => parameters)))
  const source = sourceOf(
    'core/prompts/*.ts',
    'src/components/activity/*.{ts,tsx}',
    'common/agents/trace.ts',
    'common/pc-tools.ts',
  )
  const named = wordsIn(source)
  expect(named).toContain('web_search')
  expect(missing(named, [...TOOL_NAMES, ...taken, 'awaiting_approval'])).toEqual([])
})

test('no route stands behind one that takes its requests, and the interface asks for none that is not there', async () => {
  await using bench = await start()
  const routes = routeTable(bench.app)
  const firstFor = (method: string, path: string) =>
    routes.find((route) => route.method === method && route.matcher.test(path))
  const hidden = routes.filter((route) => firstFor(route.method, route.pattern) !== route)
  expect(hidden.map(({ pattern }) => pattern)).toEqual([])

  // Addresses count up to where they are put together. Those that are added are answered before the table
  // is looked at.
  const added = ['/api/events', '/api/replies/:id', '/api/app/quit']
  const patterns = [...routes.map(({ pattern }) => pattern), ...added]
  const asked: string[] =
    sourceOf('src/**/*.{ts,tsx}').match(/(?<=['`])\/api\/([\w./-]|\$\{[\w.]+\})+/g) ?? []
  expect(asked).toContain('/api/state')
  expect(asked.filter((path) => !patterns.some((pattern) => begins(pattern, path)))).toEqual([])
})

/** What is filled in, on either side, fits anything. */
function begins(pattern: string, path: string): boolean {
  const steps = pattern.split('/')
  return path
    .split('/')
    .every((step, at) => !step || step.includes('$') || steps[at]?.startsWith(':') || steps[at] === step)
}

import { join } from 'node:path'
import { expect, test } from 'vitest'
import { errorText } from '../../../common/errors.ts'
import type { ToolDefinition } from '../../../common/tools.ts'
import { callTool } from '../../../core/loop/call-tool.ts'
import { type Bench, start } from '../../start.ts'

/** What a tool calls the file or folder that it is to open; uploads go by their ids. */
const PATH = /path|root|target$|folder|file(?!_?id)/i
/** Tools that take such a word, and open nothing by it. */
const OTHERS: Record<string, string> = {
  list_directory: 'shows names only',
  find_files: 'shows names only',
  cloudflare_api: 'an address',
  github_api: 'an address',
  browser_fill_secret: 'an entry of the vault',
  browser_upload_file: 'needs a browser, and is tried with one in test/core/browser/',
  focus_group: 'an address or a description',
  sheet_export: 'the name of a new file',
}

const REFUSAL = 'is kept by Brennic AI for itself.'

const opensFiles = ({ name, parameters }: ToolDefinition) =>
  !OTHERS[name] &&
  Object.entries((parameters.properties ?? {}) as Record<string, { type?: string }>).some(
    ([key, { type }]) => type === 'string' && PATH.test(key),
  )

const argumentsFor = ({ parameters }: ToolDefinition, path: string) =>
  Object.fromEntries(
    Object.keys(parameters.properties as object).map((key) => [key, PATH.test(key) ? path : 'x']),
  )

test('no tool opens the files in which the program keeps its own secrets', async () => {
  await using bench: Bench = await start()
  const tools = bench.app.tools.forMain()
  const openers = tools.filter(opensFiles)
  expect(openers.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['read_file', 'write_file', 'edit_file', 'search_files']),
  )
  const path = join(bench.dir, 'session.json')
  for (const tool of openers) {
    const call = callTool(bench.app, tool, argumentsFor(tool, path), { autoApprove: true })
    const said = await call.then((result) => result?.text, errorText)
    expect(said, `${tool.name} takes its path from \`openableFile\``).toContain(REFUSAL)
  }
})

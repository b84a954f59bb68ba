import { stripVTControlCharacters } from 'node:util'
import { asText, truncate } from '../../../common/text.ts'
import type { Tool, ToolArgs } from '../../../common/tools.ts'
import { isFolder } from '../../pc/existing-file.ts'
import { resolvePath } from '../../pc/paths.ts'
import { runShell } from '../../pc/shell.ts'
import { MAX_OUTPUT, shellName } from '../../system/platform.ts'
import { fields, text, textArgument, whole, wholeArgument } from '../arguments.ts'

const MIN_SECONDS = 5
const DEFAULT_SECONDS = 120
const MAX_SECONDS = 1800
/** Longer than any command may take, so that its own limit ends it and its output is kept. */
const TOOL_TIME = 1_900_000

const MAX_OUT = 100_000
const MAX_ERR = 30_000
const LABEL_LENGTH = 90
/** A model would take the last lines that it gets for the outcome. */
const NOT_THE_END = '(It printed more after this, which was not kept. Write it into a file to see the end.)'

const USES = 'Use for anything the other tools do not cover: installing software'
const DESCRIPTIONS: Record<string, string> = {
  win32: `Run a PowerShell command on this Windows PC and return stdout/stderr. ${USES} (winget), git, gh, wrangler, services, processes, networking, registry, scripts.`,
  darwin: `Run a zsh command on this Mac and return stdout/stderr (the tool keeps its Windows name; it runs zsh here, not PowerShell). ${USES} (brew), git, gh, wrangler, launchctl services, processes, networking, defaults, scripts.`,
  linux: `Run a bash command on this Linux PC and return stdout/stderr (the tool keeps its Windows name; it runs bash here, not PowerShell). ${USES} (apt; sudo only works where it needs no password), git, gh, wrangler, systemctl and systemctl --user services, processes, networking, scripts.`,
}

export const shellTool: Tool = {
  name: 'run_powershell',
  risk: 'exec',
  timeoutMs: TOOL_TIME,
  description: DESCRIPTIONS[process.platform] ?? DESCRIPTIONS.linux,
  parameters: fields(['command'], {
    command: text(`${shellName()} script to run`),
    cwd: text('Working directory (default: user home)'),
    timeout_sec: whole('Timeout in seconds (default 120, max 1800)'),
  }),
  label: ({ command }) => `${shellName()}: ${asText(command).split(/\r?\n/, 1)[0].slice(0, LABEL_LENGTH)}`,
  summary(args) {
    const folder = folderOf(args)
    return `${folder ? `In ${folder}:\n` : ''}${textArgument(args, 'command')}`
  },

  async run(args, { signal }) {
    const folder = folderOf(args)
    const { code, out, err, killed } = await runShell(textArgument(args, 'command'), {
      cwd: folder ? await workingFolder(folder) : undefined,
      timeoutMs: 1000 * wholeArgument(args.timeout_sec, DEFAULT_SECONDS, MIN_SECONDS, MAX_SECONDS),
      signal,
    })
    const more = args.timeout_sec ? '' : `; timeout_sec gives it up to ${MAX_SECONDS} s`
    return [
      `exit code ${code}${killed && ` (${killed}${more})`}`,
      ...section('stdout', out, MAX_OUT),
      ...section('stderr', err, MAX_ERR),
    ].join('\n')
  },
}

/** Models also call it "workdir" or "directory". Left out, the command would run in the home folder. */
const folderOf = (args: ToolArgs): string =>
  asText(args.cwd || Object.entries(args).find(([name]) => /(?:dir|directory|folder)$/i.test(name))?.[1])

/** The person allowed the command for this folder: in another one it may delete what nobody meant. */
async function workingFolder(path: string): Promise<string> {
  const folder = resolvePath(path)
  if (await isFolder(folder)) return folder
  throw new Error(`Nothing was run: ${folder} is no folder. Leave cwd out to run in the home folder.`)
}

function section(name: string, text: string, max: number): string[] {
  if (!text.trim()) return []
  return [
    `--- ${name} ---`,
    // Some programs write colours whatever they write to.
    truncate(stripVTControlCharacters(text).trimEnd(), max),
    ...(text.length < MAX_OUTPUT ? [] : [NOT_THE_END]),
  ]
}

import { errorText } from '../../common/errors.ts'
import type { Shell } from '../shell.ts'
import { cliHost } from './host.ts'
import { importSecret } from './import-secret.ts'
import type { CliMode } from './modes.ts'
import { type CliResult, EXIT, jsonLine, print } from './result.ts'
import { runSwarm } from './run-swarm.ts'

const CLOSED: Record<CliMode['mode'], CliResult> = {
  'import-secret': {
    code: EXIT.noApplication,
    stderr: 'error: Brennic AI was closed before the key was saved',
  },
  'run-swarm': jsonLine(EXIT.noApplication, {
    ok: false,
    error: 'Brennic AI was closed before the swarm finished',
  }),
}

/** Runs a mode to its end, and ends the process. */
export async function runCli(shell: Shell, cli: CliMode): Promise<void> {
  // Whatever the program logs on its way is no result.
  console.log = console.info = console.error
  // Of the mode's own end and a quit, the first tells the result.
  let printed: Promise<number> | undefined
  const conclude = (result: CliResult) => (printed ??= print(result))
  const host = cliHost(shell)
  shell.concludeCli = () => conclude(host.ifClosed ?? CLOSED[cli.mode])

  const work =
    cli.mode === 'run-swarm' ? runSwarm(host, cli.spec, cli.out) : importSecret(host, cli.name, cli.file)
  const result = await work.catch((error) => ({
    code: EXIT.noApplication,
    stderr: `error: ${errorText(error)}`,
  }))
  await host.finish(await conclude(result))
}

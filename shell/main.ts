import { setImmediate as nextTurn } from 'node:timers/promises'
import { claimInstance } from './instance.ts'
import { readLaunch } from './launch.ts'
import { prepareDesktop } from './prepare-desktop.ts'
import { quit } from './quit.ts'
import type { Shell } from './shell.ts'
import { tellStartFailure } from './start-failure.ts'

/** How often the program looks whether the npm that started it is still there. */
const PARENT_LOOK = 500

const launch = readLaunch(process.argv.slice(2))
const { args, dataDir, cli } = launch
const shell = { launch } as Shell
// Before the signals are heard: a mode that is ended early must say so, and not end with 0.
const modes = cli && (await import('./cli/run-cli.ts'))

// One forgotten failure must not end every agent.
for (const failure of ['unhandledRejection', 'uncaughtException'] as const) {
  process.on(failure, (error: unknown) => console.error('Nobody took care of this failure:', error))
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void quit(shell))
// npm passes no signal on: it ends, and what it started is left alone.
const parent = process.ppid
if (process.env.npm_lifecycle_event) {
  setInterval(() => process.ppid !== parent && void quit(shell), PARENT_LOOK).unref()
}

try {
  if (cli && modes) await modes.runCli(shell, cli)
  else await start()
} catch (error) {
  // A quit takes away what the start is still waiting for.
  if (!shell.quitting) tellStartFailure(error, launch)
  await quit(shell, 1)
}

async function start(): Promise<void> {
  const isFirst = await claimInstance(dataDir, args, (others) => void startedAgain(others))
  if (!isFirst) return console.log('Brennic AI is running already.')
  await prepareDesktop(shell)
  shell.desktop.expectWindow?.()
  // Loading the rest holds this process for a while: the web engine is to be on its way by then.
  await nextTurn()
  await (await import('./start.ts')).startWithWindow(shell)
}

async function startedAgain(others: string[]): Promise<void> {
  await (await import('./second-start.ts')).secondStart(shell, others)
}

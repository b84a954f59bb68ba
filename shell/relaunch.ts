/** Restarts that the program makes by itself. */
import type { App } from '../common/app.ts'
import type { Chat } from '../common/chats/chats.ts'
import { IS_WIN } from '../core/system/platform.ts'
import { withOrganisations } from '../core/web-mode/organisations.ts'
import { noSandboxArgs } from './desktop/chromium/sandbox.ts'
import { releaseInstance } from './instance.ts'
import { quit } from './quit.ts'
import type { Shell } from './shell.ts'
import { startApart, startInPlace } from './start-again.ts'

/** With hands off the keyboard and the mouse for so long, the person is away from a window in front. */
const AWAY_SECONDS = 120
/** So long after its last message, a private chat counts as left. */
const PRIVATE_CHAT_MS = 60 * 60_000

/** Whether a restart would disturb neither work, the organisations' included, nor the person. */
export async function isIdleAndAway(shell: Shell): Promise<boolean> {
  const core = shell.core!
  const isAway = !isInUse(shell) || (await idleSeconds(shell)) >= AWAY_SECONDS
  return isAway && !withOrganisations(core).some(isBusy)
}

/** Without windows only what the pages ask for tells whether anybody is there. */
async function idleSeconds({ desktop, core }: Shell): Promise<number> {
  const sinceUse = desktop.openWindow ? 0 : (Date.now() - (core!.usedAt ?? 0)) / 1000
  return (await desktop.idleSeconds()) ?? sinceUse
}

const isInUse = ({ bridge, quickAsk, inline }: Shell) =>
  bridge.isWindowActive?.() || [quickAsk, inline].some((small) => small?.window?.state.focused)

const isBusy = (app: App) =>
  app.chats.active.size + app.agents.running + app.agents.queue.size > 0 || wouldLoseSomething(app)

/** Media, comparisons and private chats end at a restart. After a pause by hand, nobody waits for the chats. */
const wouldLoseSomething = ({ mediaJobs, compare, store, restarting }: App) =>
  !!mediaJobs?.active() ||
  compare.runs.live.values().some(({ work }) => work) ||
  (!restarting && store.privateChats.values().some(isGoingOn))

const isGoingOn = ({ messages, updatedAt }: Chat) =>
  messages.length > 0 && Date.now() - updatedAt < PRIVATE_CHAT_MS

/** When this process ends, with its exit code, another starts that does not take the keyboard. */
export function relaunchAtExit(shell: Shell): void {
  shell.core!.restarting = true
  const args = successorArgs(shell)
  shell.startSuccessor = () => {
    releaseInstance()
    startApart(args)
  }
}

/** Quits, and starts anew. */
export function restart(shell: Shell): Promise<void> {
  const args = successorArgs(shell)
  if (IS_WIN) relaunchAtExit(shell)
  else shell.startSuccessor = () => startInPlace(args)
  return quit(shell)
}

/** With another keyring the keys could not be read. */
function successorArgs({ launch }: Shell): string[] {
  const keyring = launch.args.filter((arg) => arg.startsWith('--password-store='))
  return ['--quiet', ...keyring, ...noSandboxArgs()]
}

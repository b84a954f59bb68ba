import type { App } from '../../common/app.ts'
import type { CheckStatus, DiagnosticGroup } from '../../common/diagnostics.ts'
import type { ModelInfo } from '../../common/models/models.ts'

/** What the checks of one run share. */
export interface RunContext {
  app: App
  owner: string | null
  /** The run is for an organisation, or for one of its members. */
  scoped: boolean
  includeModelPing: boolean
  /** The model router's list as it is now, asked for once in a run. */
  routerModels(): Promise<ModelInfo[]>
}

export interface CheckContext extends RunContext {
  /** Fires when the check's time is up. */
  signal: AbortSignal
}

export interface Outcome {
  status: CheckStatus
  message: string
  fix?: string
  /** In place of the check's own. */
  settingsTab?: string
}

/** A look at one facility. It starts no service and changes nothing; what it throws counts as its failure. */
export interface Check {
  id: string
  group: DiagnosticGroup
  label: string
  settingsTab?: string
  /** The check would tell an organisation of the host's PC. */
  hostOnly?: true
  run(ctx: CheckContext): Outcome | Promise<Outcome>
}

const outcome =
  (status: CheckStatus) =>
  (message: string, fix?: string, settingsTab?: string): Outcome => ({ status, message, fix, settingsTab })

export const pass = outcome('pass')
export const warn = outcome('warn')
export const fail = outcome('fail')
export const skip = outcome('skip')

/** For a fix that only a new run can confirm. */
export const thenAgain = (advice: string): string => `${advice}, then run the self-test again.`

/** For a key that is saved, but that this PC's keyring doesn't give out. */
export function lockedAway({ store }: App, service: string, secret: string): Outcome | undefined {
  if (!store.lostSecrets.has(secret)) return
  const isSaved = `${service} is not connected: its key is saved, but`
  return store.crypt
    ? warn(`${isSaved} cannot be read on this PC.`, 'Enter it anew under Accounts.')
    : warn(
        `${isSaved} this PC has no unlocked keyring.`,
        'Unlock the keyring and start Brennic AI again, or enter the key anew under Accounts.',
      )
}

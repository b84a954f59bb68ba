import type { App } from '../../common/app.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import type { VaultImport, VaultImportReport } from '../../common/vault-import.ts'
import { announceStatus, forgetAccounts } from '../status.ts'
import { OrganisationVault } from './organisation-vault.ts'
import type { VaultCandidate } from './vault-answers.ts'
import { type KeyTarget, TARGETS } from './verify-key.ts'

export interface ImportOptions {
  /** Whether keys that are set are replaced. */
  overwrite?: boolean
}

const MAX_CANDIDATES = 8
const MAX_LABEL = 120

export function addKeyImport(app: App): void {
  let running = 0
  app.importVault = async (options) => {
    running++
    const report = await importFromDaduvVault(app, options).finally(() => running--)
    app.events.emit('vault.import', report)
    await announceKeys(app)
    return report
  }
  app.onDaduvConnected = () => {
    // An import's own calls may connect anew.
    if (running || app.store.settings.vaultImport) return
    app.importVault!().catch((error) => app.events.emit('vault.import', { error: errorText(error) }))
  }
}

/** After keys have changed: who is signed in is asked anew, and the open windows hear of it. */
export async function announceKeys(app: App): Promise<void> {
  forgetAccounts(app)
  app.events.emit('settings', app.store.settings)
  app.events.emit('secrets', app.store.secretsPresent())
  await announceStatus(app)
}

async function importFromDaduvVault(app: App, { overwrite }: ImportOptions = {}): Promise<VaultImportReport> {
  const { store } = app
  const vault = OrganisationVault.of(app)
  if (!vault) throw new StatusError(409, 'Sign in to DADUV first (Settings > Connectors).')
  const tools = vault.offered
  const outcome: VaultImport = { at: Date.now(), imported: [], skipped: [] }
  if (!vault.tools.length) {
    const skipped = [{ key: 'all', reason: 'DADUV MCP server exposes no vault tools' }]
    store.saveSettings({ vaultImport: { ...outcome, skipped } })
    const note = `The DADUV connector has no vault tools yet (it offers: ${tools.join(', ')}), so no keys could be read.`
    return { ...outcome, tools, note }
  }

  const entries = await vault.list()
  for (const target of TARGETS) {
    const { slot, label: key } = target
    const found = !overwrite && store.getSecret(slot) ? 'already set' : await findKey(vault, target, entries)
    if (typeof found === 'string') outcome.skipped.push({ key, reason: found })
    else {
      store.setSecret(slot, found.value)
      outcome.imported.push({ key, from: found.label.replaceAll(found.value, '').slice(0, MAX_LABEL) })
    }
  }
  store.saveSettings({ vaultImport: outcome })
  return { ...outcome, tools }
}

/** The first value that the service takes, or the reason why there is none. */
async function findKey(vault: OrganisationVault, target: KeyTarget, entries: VaultCandidate[]) {
  const candidates = entries.filter(({ label }) => target.fits.test(label) && !target.excludes.test(label))
  let reason = candidates.length ? 'no working value found' : 'not in the vault'
  for (const candidate of candidates.slice(0, MAX_CANDIDATES)) {
    const { inline, label } = candidate
    // What a listing shows may be masked or old, so one tool is asked in any case.
    const read = await vault.read(candidate, inline ? vault.readTools.slice(0, 1) : undefined)
    for (const value of new Set([inline, read])) {
      try {
        if (value && target.form.test(value) && (await target.works(value))) return { value, label }
      } catch (error) {
        reason = `check failed: ${errorText(error)}`
      }
    }
  }
  return reason
}

import type { App } from '../../common/app.ts'
import { forgetAccounts } from '../status.ts'
import { assertSendable, secretSlot } from '../store/secret-slots.ts'
import { type HeadlessSpec, SpecError } from './spec.ts'

/** What the caller has read from files and variables, by slot. */
export type SecretValues = Record<string, string>

/** Saves the spec's secrets, all or none. */
export async function applySecrets(app: App, spec: HeadlessSpec, values: SecretValues): Promise<void> {
  const { store } = app
  const found = new Map<string, string>()
  for (const [name, { file, env, brenvault, overwrite }] of Object.entries(spec.secrets)) {
    const slot = secretSlot(name, store.settings.localServers)
    if (store.getSecret(slot) && !overwrite) continue
    const value = (values[name] || (brenvault && (await app.brenvault?.get(brenvault))) || '').trim()
    const kind = file ? 'file' : env ? 'environment variable' : 'vault entry'
    if (!value) throw new SpecError(`spec.secrets.${name}: the ${kind} is empty or was not readable.`)
    assertSendable(slot, value)
    found.set(slot, value)
  }
  if (!found.size) return

  for (const [slot, value] of found) store.setSecret(slot, value)
  forgetAccounts(app)
  app.events.emit('secrets', store.secretsPresent())
}

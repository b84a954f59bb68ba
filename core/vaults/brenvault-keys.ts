/** Copies the keys of services between Brenvault and the program's own secrets. No key stops the others. */
import {
  type BrenvaultImportReport,
  type BrenvaultSaveReport,
  NOTHING_TO_COPY,
  type SkippedKey,
} from '../../common/brenvault.ts'
import { errorText } from '../../common/errors.ts'
import type { Store } from '../store/store.ts'
import type { Brenvault } from './brenvault.ts'
import { verifyKey } from './verify-key.ts'

/** The secret slot of each name. */
export const BRV_MAP = {
  OPENROUTER_API_KEY: 'openrouterKey',
  GITHUB_TOKEN: 'githubToken',
  CLOUDFLARE_API_TOKEN: 'cloudflareToken',
  HERMES_API_KEY: 'hermesKey',
  BRAVE_API_KEY: 'braveKey',
}

export interface CopyOptions {
  /** Whether keys that are there are replaced. */
  overwrite?: boolean
}

export async function importToApp(vault: Brenvault, store: Store, { overwrite = true }: CopyOptions = {}) {
  const imported: BrenvaultImportReport['imported'] = []
  const skipped = await forEachKey(async (key, slot) => {
    if (!vault.has(key)) return NOTHING_TO_COPY.notInVault
    if (!overwrite && store.getSecret(slot)) return NOTHING_TO_COPY.inApp
    const value = await vault.get(key)
    const works = !!value && (await verifyKey(slot, value))
    if (works === false) return 'did not work when checked'
    store.setSecret(slot, value)
    imported.push({ key, checked: !!works })
  })
  const lastImport: BrenvaultImportReport = { at: Date.now(), imported, skipped }
  store.saveSettings({ brenvault: { ...store.settings.brenvault, lastImport } })
  return lastImport
}

export async function saveFromApp(
  vault: Brenvault,
  store: Store,
  { overwrite = false }: CopyOptions = {},
): Promise<BrenvaultSaveReport> {
  const saved: string[] = []
  const skipped = await forEachKey(async (key, slot) => {
    const value = store.getSecret(slot)
    if (!value) return NOTHING_TO_COPY.notInApp
    if (!overwrite && vault.has(key)) return NOTHING_TO_COPY.inVault
    await vault.put(key, value)
    saved.push(key)
  })
  return { at: Date.now(), saved, skipped }
}

/** `copy` gives a reason when it skips a key. */
async function forEachKey(copy: (key: string, slot: string) => Promise<string | undefined>) {
  const skipped: SkippedKey[] = []
  for (const [key, slot] of Object.entries(BRV_MAP)) {
    const reason = await copy(key, slot).catch(errorText)
    if (reason) skipped.push({ key, reason })
  }
  return skipped
}

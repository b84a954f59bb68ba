import { readFile, realpath, stat, unlink, writeFile } from 'node:fs/promises'
import { errorText } from '../../common/errors.ts'
import { assertSendable, secretSlot, settingsSecretAllowed } from '../../core/store/secret-slots.ts'
import { Store } from '../../core/store/store.ts'
import type { CliHost } from './host.ts'
import { type CliResult, EXIT, reasonOf } from './result.ts'
import { callCopy, instanceOrLock, NEVER_ANSWERED, type RunningCopy } from './running-copy.ts'

const refused = (stderr: string): CliResult => ({ code: EXIT.badInput, stderr })

/** Saves the key that a file holds, and wipes the file. */
export async function importSecret(
  host: CliHost,
  name: string | null,
  file: string | null,
): Promise<CliResult> {
  if (!name || !file) return refused('usage: --import-secret <name> --file <path>')
  if (!settingsSecretAllowed(undefined, name)) {
    return refused(
      `error: ${name} is not a key Brennic AI keeps (openrouterKey, cloudflareToken, githubToken, braveKey, webSecret or serverKey:<id>)`,
    )
  }
  let value: string
  try {
    value = await readSecret(file)
  } catch (error) {
    return refused(`error: cannot read ${file} (${reasonOf(error)})`)
  }

  try {
    if (value) await save(host, name, value)
  } catch (error) {
    // The file stays: it may hold the only copy of the key.
    return { code: EXIT.noApplication, stderr: `error: could not save ${name}: ${errorText(error)}` }
  }
  const note = (await wipe(file)) ? '' : ` (could not delete ${file}; delete it yourself)`
  return value
    ? { code: EXIT.done, stdout: `saved ${name}${note}` }
    : refused(`error: ${file} was empty${note}`)
}

/** To `trim`, a byte-order mark is white space too. */
export const readSecret = async (file: string) => (await readFile(file, 'utf8')).trim()

async function save(host: CliHost, name: string, value: string): Promise<void> {
  const place = await instanceOrLock(host)
  if (!place) throw new Error(NEVER_ANSWERED)
  await (place === 'here' ? saveHere(host, name, value) : saveThere(place, name, value))
}

async function saveHere(host: CliHost, name: string, value: string): Promise<void> {
  assertSendable(name, value)
  const crypt = await host.crypt()
  const store = new Store(host.dataDir, crypt)
  const slot = secretSlot(name, store.settings.localServers)
  store.setSecret(slot, value)
  if (new Store(host.dataDir, crypt).getSecret(slot) !== value) {
    throw new Error('it did not read back from secrets.json')
  }
}

async function saveThere(copy: RunningCopy, name: string, value: string): Promise<void> {
  const body = { [name]: value }
  const slots = await callCopy<Record<string, boolean>>(copy, 'PUT', '/api/secrets', { body })
  // A server's id comes back as the settings spell it, and the web secret is never listed.
  const isKept = Object.entries(slots).some(
    ([slot, isSet]) => isSet && slot.toLowerCase() === name.toLowerCase(),
  )
  if (!isKept && name !== 'webSecret') throw new Error('the running Brennic AI did not keep it')
}

/** Overwrites the file, as far as the disk lets it, and deletes it. False when it is still there. */
async function wipe(file: string): Promise<boolean> {
  try {
    const stats = await stat(file)
    // A pipe keeps nothing, and a name such as /dev/stdin is not ours to delete.
    if (!stats.isFile()) return true
    const path = await realpath(file)
    await writeFile(path, Buffer.alloc(stats.size), { flag: 'r+', flush: true }).catch(() => {})
    await unlink(path)
    return true
  } catch {
    return false
  }
}

import { hash } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { NO_AUTOFILL } from '../engine.ts'
import { NO_OTHER_PROGRAMS } from '../other-programs.ts'

const KEPT = 'persist:'
const CACHE = 'cached-pages'
const PLAIN_NAME = /^[a-z0-9_-]{1,60}$/

/** What a browser offers around its pages has no place in the panel, and nothing typed may be remembered. */
export const PREFERENCES = {
  ...NO_OTHER_PROGRAMS,
  ...NO_AUTOFILL,
  history: { saving_disabled: true },
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
  net: { network_prediction_options: 2 },
  // Whatever gets past the page's script and the gate: the engine hands no address to another program.
  policy: {
    url_blocklist: ['*'],
    url_allowlist: [
      'http',
      'https',
      'ws',
      'wss',
      'file',
      'about',
      'data',
      'blob',
      'chrome',
      'chrome-extension',
      'chrome-untrusted',
      'devtools',
    ].map((scheme) => `${scheme}://*`),
  },
}

/** Here the engine notes the address of each page and download, and with it what was searched for. */
export const ADDRESSES = ['History', 'Favicons']

/** The name of the folder in which a partition is kept; none for one that lives in memory. */
export function profileName(partition: string): string | undefined {
  if (!partition.startsWith(KEPT)) return
  const name = partition.slice(KEPT.length)
  if (PLAIN_NAME.test(name)) return name
  // Names that differ only in case or in odd characters must not share their cookies.
  return `${name.replace(/[^\w-]/g, '-').slice(0, 40)}.${hash('sha256', name).slice(0, 12)}`
}

/** Pages repeat what was typed into them, and may be a private chat's: no copy of one outlasts its engine. */
export const dropCachedPages = (profile: string): Promise<void> =>
  rm(join(profile, CACHE), { recursive: true, force: true, maxRetries: 3 })

/** After a kill they lie in every profile of the folder, also in those that nobody opens again. */
export async function dropPagesLeftBehind(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  await Promise.allSettled(names.map((name) => dropCachedPages(join(folder, name))))
}

/** Left to itself the engine keeps such copies outside of the profile, where tools can read them. */
export const cacheSwitch = (profile: string) => `--disk-cache-dir=${join(profile, CACHE)}`

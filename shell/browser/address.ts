import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { App } from '../../common/app.ts'
import { config } from '../../core/config.ts'
import { copyToDownloads } from '../../core/export/downloads.ts'
import { isClosedFile } from '../../core/store/closed-file.ts'
import { isNearby } from '../../core/system/addresses.ts'
import { allOwnHosts, isOwnAddress } from '../../core/system/own-address.ts'
import { realPath } from '../../core/system/real-path.ts'
import type { Gate } from '../desktop/web-view.ts'

export const CLOSED_ADDRESS = 'That address is kept by Brennic AI for itself; the browser does not open it.'

const COMPLETE = /^(https?|file|about|data|blob):/i
const HOST_NAME = /^([\w-]+(\.[\w-]+)+|localhost)(:\d+)?(\/|$)/i

/** Makes an address of what somebody typed: other words are searched for. */
export function normalizeUrl(typed: string): string {
  const text = typed.trim()
  if (COMPLETE.test(text)) return text
  if (!HOST_NAME.test(text)) return `${config.browserSearch}?q=${encodeURIComponent(text)}`
  // What runs on this PC or in its network has no certificate.
  return `${isNearby(`http://${text}`) ? 'http' : 'https'}://${text}`
}

/** The address to try when a site speaks no https and nobody has asked for that. */
export const withoutHttps = (typed: string): string | undefined =>
  COMPLETE.test(typed.trim()) ? undefined : normalizeUrl(typed).replace(/^https:/, 'http:')

/** Where each process finds its own open files: the engine would find its profile, whatever we see there. */
const OF_PROCESSES = /^\/(proc|dev\/fd)(\/|$)/

export async function isClosedToEngine(app: App, path: string): Promise<boolean> {
  for (let step = path; step !== dirname(step); step = dirname(step)) {
    if (OF_PROCESSES.test(await realPath(step))) return true
  }
  return isClosedFile(app, path)
}

/**
 * No tab opens the program's own address or a closed file, not even the person's: a chat may be told to use
 * theirs, and with the launch token it could answer its own questions.
 */
export const gateOf = (app: App): Gate => ({
  patterns: ['file:*', ...allOwnHosts(app).map((host) => `*${host}/*`)],
  async mayOpen(url) {
    if (isOwnAddress(app, url)) return false
    try {
      return !/^file:/i.test(url) || !(await isClosedToEngine(app, fileURLToPath(url)))
    } catch {
      return false
    }
  },
  keepDownload: (file, name) => copyToDownloads(app, file, name),
})

import { fileURLToPath } from 'node:url'
import type { App } from '../../common/app.ts'
import { config } from '../../core/config.ts'
import { isClosedFile } from '../../core/store/closed-file.ts'
import { isOwnAddress, ownHosts } from '../../core/system/own-address.ts'
import type { Gate } from '../desktop/web-view.ts'

export const CLOSED_ADDRESS = 'That address is kept by Brennic AI for itself; the browser does not open it.'

const COMPLETE = /^(https?|file|about|data|blob):/i
const HOST_NAME = /^([\w-]+(\.[\w-]+)+|localhost)(:\d+)?(\/|$)/i

/** Makes an address of what somebody typed: other words are searched for. */
export function normalizeUrl(typed: string): string {
  const text = typed.trim()
  if (COMPLETE.test(text)) return text
  return HOST_NAME.test(text) ? `https://${text}` : `${config.browserSearch}?q=${encodeURIComponent(text)}`
}

/**
 * No tab opens the program's own address or a closed file, not even the person's: a chat may be told to use
 * theirs, and with the launch token it could answer its own questions.
 */
export const gateOf = (app: App): Gate => ({
  patterns: ['file:*', ...ownHosts(app).map((host) => `*${host}/*`)],
  async mayOpen(url) {
    if (isOwnAddress(app, url)) return false
    try {
      return !/^file:/i.test(url) || !(await isClosedFile(app, fileURLToPath(url)))
    } catch {
      return false
    }
  },
})

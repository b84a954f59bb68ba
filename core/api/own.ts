import type { App } from '../../common/app.ts'
import { ownHosts } from './server.ts'

export { isClosedFile } from '../store/closed-file.ts'

/** Whether the address is the program's own. Whoever opens a page there may hold this PC: no tool does. */
export function isOwnAddress(app: App, url: string): boolean {
  const host = app.host ?? app
  const address = URL.parse(url.replace(/^\s*((blob|view-source|filesystem):)+/i, ''))
  return !!address && ownHosts(host).includes(address.host)
}

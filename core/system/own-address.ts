import type { App } from '../../common/app.ts'
import { hasAddressKey, isFileAddress } from './address-key.ts'

export const HOST = '127.0.0.1'
/** The host names, as a `URL` writes them, that mean this PC. */
export const THIS_PC = [HOST, 'localhost', '[::1]']
const DEV_HOSTS = ['localhost:5173', '127.0.0.1:5173']

/** Where the program answers; a page at one of these may hold the launch token. */
export const ownHosts = (app: App) => [
  `${HOST}:${app.port}`,
  `localhost:${app.port}`,
  ...(app.dev ? DEV_HOSTS : []),
]

/** With the door of web mode, while it is open. */
export const allOwnHosts = (app: App) => [
  ...ownHosts(app),
  ...(app.web ? [`${HOST}:${app.web.port}`, `localhost:${app.web.port}`] : []),
]

/**
 * Whether the address is the program's own. Whoever opens a page there may hold this PC: no tool does.
 * The preview of a site, under its own key, is a page like any other.
 */
export function isOwnAddress(app: App, url: string): boolean {
  const address = URL.parse(url.replace(/^\s*((blob|view-source|filesystem):)+/i, ''))
  if (!address || !allOwnHosts(app.host ?? app).includes(address.host)) return false
  return isFileAddress(address) || !hasAddressKey(address)
}

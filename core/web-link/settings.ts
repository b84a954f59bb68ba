import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import { type LinkSettings, NO_WEB_APP } from '../../common/web-link.ts'
import { config } from '../config.ts'
import { THIS_PC } from '../system/own-address.ts'

/** The slot of the device token. */
export const LINK_SECRET = 'webLinkToken'

export const linkSettings = (app: App): LinkSettings => app.store.settings.web!.link

export const linkUrl = (app: App): string => linkSettings(app).url || config.webLink

/** Fails for an address on whose way a token could be read. */
export function linkAddress(app: App): URL {
  const url = linkUrl(app)
  if (!url) throw new StatusError(400, NO_WEB_APP)
  const address = new URL(url)
  if (address.protocol === 'wss:' || (address.protocol === 'ws:' && THIS_PC.includes(address.hostname))) {
    return address
  }
  throw new StatusError(400, `The link address must start with wss:// (${url}).`)
}

/** Where the web app answers plain requests. */
export const webBase = ({ protocol, host }: URL): string =>
  `${protocol === 'ws:' ? 'http' : 'https'}://${host}`

export function saveLink(app: App, patch: Partial<LinkSettings>): void {
  write(app, { ...linkSettings(app), ...patch })
}

/** Of the link before, only the address and the person's no to web approvals stay. */
export function replaceLink(app: App, link: Partial<LinkSettings> = {}): void {
  const { url, webApprovals } = linkSettings(app)
  write(app, { enabled: false, url, ...(webApprovals === false && { webApprovals }), ...link })
}

function write({ store, events }: App, link: LinkSettings): void {
  events.emit('settings', store.saveSettings({ web: { ...store.settings.web!, link } }))
}

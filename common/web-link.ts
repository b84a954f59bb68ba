/** Why the link stays down until this PC is linked again, and how the person is told. */
export const PAUSES = {
  replaced: 'Linked on another PC',
  expired: 'Link expired. Click Link this PC again',
}
export type Pause = keyof typeof PAUSES

export type LinkState = 'off' | 'connecting' | 'linked' | 'waiting' | Pause

/** Who linked this PC, as the web app tells it. */
interface LinkedPerson {
  email: string | null
  name: string | null
  org: string | null
  orgName: string | null
}

/** The setting `web.link`. */
export interface LinkSettings extends Partial<LinkedPerson> {
  enabled: boolean
  /** The web app's address; empty for the one that the program was deployed with. */
  url: string
  paused?: Pause
  device?: string
  linkedAt?: number
  expiresAt?: unknown
  /** False has this PC ask by its own rules, whatever was allowed in a web chat. */
  webApprovals?: boolean
}

export interface WebLinkStatus extends LinkedPerson {
  enabled: boolean
  linked: boolean
  state: LinkState
  message: string | null
  /** The person is being asked in the browser. */
  linking: boolean
  device: string
  linkedAt: number | null
  deviceToken: boolean
  webApprovals: boolean
  /** There is a web app to link to. */
  deployed: boolean
  /** Without a keyring the device token stays in memory, and the link ends with the program. */
  keyring: boolean
}

export const NO_WEB_APP =
  'No Brennic AI web has been set up for this installation, so there is nothing to link this PC to.'

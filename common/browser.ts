/** A cookie jar of the embedded browser. A partition that begins with `persist:` outlives the program. */
export interface TabIdentity {
  id: string
  name: string
  partition: string
}

/** The person's own sign-ins. */
export const ME: TabIdentity = {
  id: 'me',
  name: 'This PC (your own sign-ins)',
  partition: 'persist:daduv-browser',
}

/** Signs in as nobody: each tab has a jar of its own, which goes with the tab. */
export const NOBODY: TabIdentity = { id: 'nobody', name: 'Nobody (nothing saved)', partition: 'nobody' }

/** What forms ask of a person or a business, in the order in which it is shown. */
export const identityProfileFields = [
  { key: 'legalName', label: 'Legal name' },
  { key: 'dba', label: 'Doing business as' },
  { key: 'contactName', label: 'Contact name' },
  { key: 'title', label: 'Title' },
  { key: 'email', label: 'Email' },
  { key: 'phone', label: 'Phone' },
  { key: 'address', label: 'Address' },
  { key: 'city', label: 'City' },
  { key: 'state', label: 'State' },
  { key: 'zip', label: 'ZIP code' },
  { key: 'website', label: 'Website' },
  { key: 'ein', label: 'EIN' },
  { key: 'notes', label: 'Notes' },
] as const

export type IdentityProfile = Record<(typeof identityProfileFields)[number]['key'], string>

export const emptyIdentityProfile = Object.fromEntries(
  identityProfileFields.map(({ key }) => [key, '']),
) as IdentityProfile

/** Somebody to sign in as. */
export interface BrowserIdentity extends TabIdentity {
  profile: IdentityProfile
  /** The web user whose identity it is; null for the host's. */
  owner: string | null
  createdAt: number
  builtin: boolean
}

export const BLANK_PAGE = 'about:blank'

/** Where a tab is. */
export interface PageState {
  url: string
  title: string
  loading: boolean
  canBack: boolean
  canForward: boolean
}

export interface TabState extends PageState {
  id: string
  /** The chat or agent that opened the tab; null for the person's own. */
  owner: string | null
  identity: { id: string; name: string }
  /** A page has opened the tab, and is about to fill it. */
  isPopup?: boolean
}

export interface BrowserState {
  /** The tab that the panel shows. */
  active: string | null
  visible: boolean
  /** Who is at work in the browser now. */
  driver: string | null
  tabs: TabState[]
}

/** An open tab, as the list of sessions has it. */
export interface BrowserSession {
  id: string
  title: string
  url: string
  /** The identity's name. */
  identity: string
  identityId: string
  owner: string | null
  loading: boolean
}

/** A place in the pixels of the interface's page. */
export interface Area {
  x: number
  y: number
  width: number
  height: number
}

/** Where the panel wants the page, and what of the interface must show through it. */
export interface BrowserBounds extends Area {
  holes?: Area[]
  /** Pixels of the screen in one of the page. */
  pixelRatio?: number
}

/** What somebody does to a page. Places are in the page's own pixels, `modifiers` are bits (`MODIFIERS`). */
export type PageInput =
  | {
      type: 'move' | 'press' | 'release'
      x: number
      y: number
      button?: 'left' | 'middle' | 'right'
      count?: number
      modifiers?: number
    }
  | { type: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  /** A key that goes down and up again; `key` as a keyboard event names it. */
  | { type: 'key'; key: string; modifiers?: number }
  | { type: 'text'; text: string }

export const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 } as const

/** How a tab looks now, for a panel that cannot hold the page itself. */
export interface LivePicture {
  number: number
  /** The picture in base64; absent when nothing has changed for some seconds. */
  jpeg?: string
  /** The width of the page, in its own pixels. */
  width?: number
}

/** One step of a tab's replay. */
export interface TraceEntry {
  id: string
  at: number
  tool: string
  label: string
  url: string
  title: string
  hasThumb: boolean
  /** The name of the file that holds the step's picture. */
  thumb: string | null
  bytes: number
}

export const MAX_TRACE_ENTRIES = 100

/** What the person changed while they had a tab. */
export interface TakeoverDiff {
  urlBefore: string
  urlAfter: string
  urlChanged: boolean
  fieldsChanged: number
}

/** The host name of an absolute address; empty for any other text. */
export const hostOfUrl = (text: unknown): string => URL.parse(String(text))?.hostname ?? ''

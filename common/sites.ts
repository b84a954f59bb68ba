/** A small static landing page that a model wrote, kept in numbered versions. */
export interface Site {
  id: string
  name: string
  goal: string
  template: string
  color: string
  owner: string | null
  createdAt: number
  updatedAt: number
  /** The version that the live files hold. */
  currentVersion: number
  /** The repository's web address, once all files have arrived there. */
  publishedRepo: string | null
  /** Every version ever written, the oldest first; the files of old ones are gone. */
  versions: { version: number; createdAt: number }[]
  /** The repository made for this site. The code host's number tells it from a later one of the same name. */
  createdRepo?: { url: string; id?: number }
}

/** A site as the API gives it. */
export interface ShownSite extends Site {
  /** An address that opens the live files of this one site, without the launch token, until the program ends. */
  previewUrl: string
}

export interface SiteFile {
  /** The relative path, with "/" between folders. */
  path: string
  content: string
}

export const INDEX_FILE = 'index.html'
export const DEFAULT_SITE_TEMPLATE = 'local business'
export const DEFAULT_SITE_PAGES = ['Home', 'About', 'Contact']
export const siteTemplates = ['SaaS', DEFAULT_SITE_TEMPLATE, 'portfolio', 'event', 'restaurant']

/** How many versions of a site keep their files: the newest. */
export const MAX_VERSIONS = 20

/**
 * What a site's page may do, for its reply and its frame alike. It has its scripts or the interface's origin,
 * never both: with both it could read the launch token.
 */
export const SITE_SANDBOX = { running: 'allow-scripts allow-forms', editing: 'allow-same-origin' }

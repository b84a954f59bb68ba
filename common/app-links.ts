/** The first of the organisation's apps; it is meant wherever no other is named. */
export const DEFAULT_APP = 'Zavoru Zozeva'

/** A web app of the organisation that may hand work to this PC. Its token lies among the secrets. */
export interface AppLink {
  id: string
  app: string
  /** The app's link address, without a slash at the end. */
  base: string
  /** What the app knows this PC by. */
  deviceId?: string | number
  name: string
  linkedAt: number
  lastPollAt: number | null
  /** Empty when the last poll worked. */
  lastError: string
  posts: boolean
  /** The app's photos and videos are made here whenever ComfyUI runs on this PC. */
  media: false | 'auto'
}

export interface LinkedApps {
  links: AppLink[]
  /** How many posts are on their way. */
  preparing: number
}

/** What a model must know to change and deploy one of the organisation's apps. */
export interface OrgApp {
  id: string
  name: string
  org: string
  domains: string[]
  /** The app's script, databases and buckets at Cloudflare. */
  worker: string
  d1: string[]
  r2: string[]
  /** How people sign in to the app. */
  access: string
  /** The app's folder on this PC; empty when it has none here. */
  source: string
  build: string
  deploy: string
  notes: string
  lastDeployed?: string
}

export interface OrgAppList {
  apps: OrgApp[]
  refreshedAt: number | null
}

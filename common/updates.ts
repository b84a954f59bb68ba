/** `dev` (a git checkout) and `managed` (a release that cannot write its own folder) never look for updates. */
type UpdateStatus =
  'dev' | 'managed' | 'idle' | 'checking' | 'current' | 'downloading' | 'ready' | 'installing' | 'error'

export interface UpdateState {
  status: UpdateStatus
  /** The version that runs. */
  current: string
  /** The version that is being fetched, or waits to be installed. */
  version?: string
  percent?: number
  /** When the feed last named a new version, or none. */
  checkedAt?: number
  /** The last failure. A version that waits stays `ready` beside it. */
  error?: string
  /** Why a `managed` copy does not update itself. */
  note?: string
}

/** The statuses that the program knows. Agents and the person may write any other words as well. */
export const SIGNUP_STATUSES = [
  'queued',
  'working',
  'waiting for you',
  'form submitted',
  'emailed',
  'blocked',
  'done',
] as const

export type SignupStatus = (typeof SIGNUP_STATUSES)[number]

/** What the panel offers; any other need is accepted. */
export const SIGNUP_NEEDS = ['uploads', 'W-9', 'EIN', 'COI']

/** A site where the person still needs an account. */
export interface SignupItem {
  id: string
  /** The site's name; the address where none was given. */
  site: string
  url: string
  /** Whom to sign in as, by id or name. */
  identity: string
  needs: string[]
  /** What the agent should know. */
  notes: string
  status: string
  statusNote: string
  /** The agent that was last started on the site. */
  agentId: string | null
  owner: string | null
  createdAt: number
  updatedAt: number
  history: { at: number; status: string; note: string }[]
}

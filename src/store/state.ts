import type { EventName, ServerEvents } from '../../common/events.ts'
import type { StatePayload } from '../../common/state.ts'

/** Everything that the interface shows, and what can be done with it: the members of all slices in `store.ts`. */
// biome-ignore lint/suspicious/noEmptyInterface: the store extends it
export interface AppState {}

export type Patch = Partial<AppState>
/** Merges top-level fields; the state itself as patch changes nothing. Records are never changed in place. */
export type SetState = (patch: Patch | ((state: AppState) => Patch)) => void
export type GetState = () => AppState
/** Makes the members of one slice. */
export type Slice<Members> = (set: SetState, get: GetState) => Members

/** What one slice does when the page starts and after every break of the event stream. */
interface Start {
  /** Picks the slice's fields out of the whole state; all slices' fields arrive in one redraw. */
  take?(payload: StatePayload, state: AppState): Patch
  /** Loads the slice's own list afterwards, beside the others'. A failure leaves the list as it was. */
  load?(state: AppState): Promise<unknown>
  /** Loads after a break only: for a list that its screen loads when it is shown. */
  reload?(state: AppState): Promise<unknown>
}

export const starts: Start[] = []
export const atStart = (start: Start) => void starts.push(start)

/** What happens with events, by their names. The same event may have a handler in several files. */
type StoreHandlers = {
  [Name in EventName]?: (data: ServerEvents[Name], set: SetState, get: GetState) => void
}

export const storeHandlers: StoreHandlers[] = []
export const onEvents = (handlers: StoreHandlers) => void storeHandlers.push(handlers)

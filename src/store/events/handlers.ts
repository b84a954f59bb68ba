import type { EventName } from '../../../common/events.ts'
import { attempt, type EventHandlers } from '../../api/events.ts'
import type { GetState, SetState, StoreHandlers } from '../state.ts'
import { chatEvents } from './chats.ts'
import { messageEvents } from './messages.ts'
import { serviceEvents } from './services.ts'

/** One file per subject. */
const HANDLERS: StoreHandlers[] = [chatEvents, messageEvents, serviceEvents]

export function eventHandlers(set: SetState, get: GetState): EventHandlers {
  const names = new Set(HANDLERS.flatMap((handlers) => Object.keys(handlers) as EventName[]))
  const handle = (name: EventName, data: unknown) => {
    for (const handlers of HANDLERS) {
      const handler = handlers[name] as ((data: unknown, set: SetState, get: GetState) => void) | undefined
      if (handler) attempt(name, () => handler(data, set, get))
    }
  }
  return Object.fromEntries([...names].map((name) => [name, (data: unknown) => handle(name, data)]))
}

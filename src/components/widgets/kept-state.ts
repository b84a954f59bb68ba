import { useRef, useState } from 'react'
import { isRecord } from '../../../common/records.ts'

/** What was written by key, and what stood there before. */
const kept = new Map<string, { written: unknown; before: unknown }>()

/** Whether something half written waits under this key. */
export const isKept = (key: string): boolean => kept.has(key)

/**
 * A state that outlasts its component, for what somebody has half written: another panel, another tab or Escape costs
 * nothing. `key` names the form, and of several the one thing that it is about.
 *
 *     const [form, setForm, forget] = useKeptState('new-agent', EMPTY)
 *     …
 *     if (await save(form)) forget()
 */
export function useKeptState<State>(
  key: string,
  initial: State | (() => State),
): [state: State, set: (next: State | ((before: State) => State)) => void, forget: () => void] {
  const [before] = useState<State>(initial)
  const [state, setState] = useState<State>(() => withKept(key, before))
  // A form may hear that it was sent when it is on the screen no longer: React then drops what is set.
  const latest = useRef(state)
  const set = (next: State | ((before: State) => State)) => {
    latest.current = next instanceof Function ? next(latest.current) : next
    kept.set(key, { written: latest.current, before })
    setState(latest.current)
  }
  return [state, set, () => kept.delete(key)]
}

/** Fields that nobody has touched are as they are now: others may have changed them meanwhile. */
function withKept<State>(key: string, now: State): State {
  const found = kept.get(key)
  if (!found) return now
  const { written, before } = found
  if (!isRecord(written) || !isRecord(before)) return written as State
  return { ...now, ...touched(written, before) }
}

/** The fields of a form that are no longer as they were. */
export const touched = <Form extends Record<string, unknown>>(written: Form, before: Form) =>
  Object.fromEntries(
    Object.entries(written).filter(([name, value]) => value !== before[name]),
  ) as Partial<Form>

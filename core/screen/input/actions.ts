import { isRecord } from '../../../common/records.ts'
import { numberOf } from '../numbers.ts'

/** One step as a model writes it: any field may hold anything. */
export type Action = Record<string, unknown>

export interface InputCall {
  /** Part of the title of the window that comes to the front first; empty for none. */
  window: string
  /** The screen of the actions that name none. */
  screen?: unknown
  actions: Action[]
}

export const actionsOf = (value: unknown): Action[] =>
  Array.isArray(value) ? value.map((action) => (isRecord(action) ? action : {})) : []

/** The number of the control that it is meant for, if any. */
export function numberIn({ element, ref }: Action): number | undefined {
  const given = element ?? ref
  return given == null ? undefined : numberOf(given)
}

import { numberOf } from '../../../common/numbers.ts'
import { itemsOf, recordOf } from '../../../common/records.ts'

/** For one call, its wait for the keyboard included. */
export const INPUT_TIME = 90_000

/** One step as a model writes it: any field may hold anything. */
export type Action = Record<string, unknown>

export interface InputCall {
  /** Part of the title of the window that comes to the front first; empty for none. */
  window: string
  /** The screen of the actions that name none. */
  screen?: unknown
  actions: Action[]
  /** The chat or agent that it is from. */
  caller?: string
}

export const actionsOf = (value: unknown): Action[] => itemsOf(value).map(recordOf)

/** The number of the control that it is meant for, if any. */
export function numberIn({ element, ref }: Action): number | undefined {
  const given = element ?? ref
  return given == null ? undefined : numberOf(given)
}

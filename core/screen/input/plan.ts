/**
 * Checks all of a call's actions before anything is sent, and spells them out as steps with their pauses. Every
 * system plays the same steps, so games and slow programs get the same rhythm everywhere.
 */

import { numberOf } from '../../../common/numbers.ts'
import { asText } from '../../../common/text.ts'
import { mapPoint, type PointerPlace, type ScreenEntry } from '../displays.ts'
import { wholeWithin } from '../numbers.ts'
import type { Action, InputCall } from './actions.ts'
import { type Key, parseKeys } from './keys.ts'

type Button = 'left' | 'right' | 'middle'

export type InputStep =
  | { op: 'key'; key: Key; down: boolean }
  /**
   * Each press and release is sent with its place: the person's hand may be moving the mouse. `click` is 2 in the
   * second half of a double click.
   */
  | ({ op: 'button'; button: Button; down: boolean; click: number } & PointerPlace)
  | { op: 'text'; text: string }
  | ({ op: 'move' } & PointerPlace)
  /** Notches of the wheel; positive is up. */
  | { op: 'scroll'; amount: number }
  | { op: 'wait'; ms: number }

/** A key or a button that goes down or up. */
export type Press = Extract<InputStep, { down: boolean }>

export interface InputPlan {
  window: string
  steps: InputStep[]
  /** What the model is told when all is done: a line for each action. */
  log: string[]
}

export const PC_INPUT_LIMITS = { MAX_ACTIONS: 80, MAX_WAIT_MS: 15_000, MAX_TOTAL_MS: 60_000 }
export const TOO_LONG = 'these actions take longer than 60 s; split them over several calls'
const MAX_TEXT = 2000
const MAX_SCROLL = 50
const HOLD = { least: 30, usual: 60, most: 2000 }

/** Milliseconds. */
export const PAUSES = {
  raise: 400,
  character: 8,
  /** An office program takes tabs that follow each other within 50 ms for one: cells would not stay empty. */
  tab: 80,
  key: 60,
  move: 80,
  press: 50,
  release: 90,
  scroll: 80,
}
/** What a character is reckoned to take, sending included. */
const CHARACTER_MS = 12

const CLICKED = { left: 'Clicked', right: 'Right-clicked', middle: 'Middle-clicked' }

interface Context {
  call: InputCall
  screens: ScreenEntry[]
  platform: string
  /** Fails in the name of this action. */
  refuse(why: string): never
}

type Planned = [log: string, steps: InputStep[]]

const wait = (ms: number): InputStep => ({ op: 'wait', ms })

const PLANNERS: Record<string, (action: Action, context: Context) => Planned> = {
  key({ key, hold_ms }, { platform }) {
    const keys = parseKeys(asText(key), platform)
    const hold = wholeWithin(numberOf(hold_ms) || HOLD.usual, HOLD.least, HOLD.most)
    const presses = keys.map((key): InputStep => ({ op: 'key', key, down: true }))
    const names = keys.map(({ name }) => name).join('+')
    return [`Pressed ${names}`, [...presses, wait(hold), ...releasesOf(presses), wait(PAUSES.key)]]
  },

  text(action, { refuse }) {
    const text = asText(action.text)
    if (!text) refuse('text is empty')
    if (text.length > MAX_TEXT) refuse(`text is longer than ${MAX_TEXT} characters`)
    return [`Typed ${text.length} character(s)`, [{ op: 'text', text }]]
  },

  /** Models take this word from what they are told about numbered controls. */
  type: (action, context) => PLANNERS.text(action, context),

  move: (action, context) => [`Moved the mouse to ${action.x},${action.y}`, moveTo(placeOf(action, context))],

  click(action, context) {
    const button = action.button === 'right' || action.button === 'middle' ? action.button : 'left'
    const isDouble = action.double === true
    const place = placeOf(action, context)
    const clicks = (isDouble ? [1, 2] : [1]).flatMap((click): InputStep[] => [
      { op: 'button', button, down: true, click, ...place },
      wait(PAUSES.press),
      { op: 'button', button, down: false, click, ...place },
      wait(PAUSES.release),
    ])
    const steps = [...moveTo(place), ...clicks]
    return [`${isDouble ? 'Double-clicked' : CLICKED[button]} at ${action.x},${action.y}`, steps]
  },

  scroll(action, { refuse }) {
    const amount = wholeWithin(action.amount, -MAX_SCROLL, MAX_SCROLL)
    if (!amount) refuse('scroll amount must be a non-zero number (positive = up)')
    const log = `Scrolled ${amount > 0 ? 'up' : 'down'} ${Math.abs(amount)}`
    return [log, [{ op: 'scroll', amount }, wait(PAUSES.scroll)]]
  },

  wait(action) {
    const ms = wholeWithin(action.ms, 0, PC_INPUT_LIMITS.MAX_WAIT_MS)
    return [`Waited ${(ms / 1000).toFixed(1)} s`, [wait(ms)]]
  },
}

const moveTo = (place: PointerPlace): InputStep[] => [{ op: 'move', ...place }, wait(PAUSES.move)]

function placeOf(action: Action, { call, screens }: Context): PointerPlace {
  // A coordinate that is left out is not the corner of the screen.
  const [x, y] = [action.x, action.y].map((value) => Number(asText(value) || Number.NaN))
  const screen = numberOf(action.screen) || numberOf(call.screen) || 1
  return mapPoint(x, y, screen, screens)
}

/** Fails with the first fault, as a sentence for the model. */
export function buildInputPlan(call: InputCall, screens: ScreenEntry[], platform: string = process.platform) {
  const { MAX_ACTIONS, MAX_TOTAL_MS } = PC_INPUT_LIMITS
  const { window, actions } = call
  if (!actions.length) throw new Error('actions must be a non-empty list')
  if (actions.length > MAX_ACTIONS) throw new Error(`at most ${MAX_ACTIONS} actions per call`)

  const plan: InputPlan = { window, steps: [], log: [] }
  for (const [index, action] of actions.entries()) {
    const refuse = (why: string) => {
      throw new Error(`action ${index + 1}: ${why}`)
    }
    const type = asText(action.type)
    if (!Object.hasOwn(PLANNERS, type)) refuse('type must be key, text, click, move, scroll or wait')
    const [log, steps] = PLANNERS[type](action, { call, screens, platform, refuse })
    plan.log.push(log)
    plan.steps.push(...steps)
    if (durationOf(plan.steps) > MAX_TOTAL_MS) throw new Error(TOO_LONG)
  }
  return plan
}

const typingTime = (text: string) =>
  text.length * CHARACTER_MS + text.split('\t').length * PAUSES.tab - PAUSES.tab

/** An estimate, in milliseconds. */
export const durationOf = (steps: InputStep[]): number =>
  steps.reduce(
    (sum, step) => sum + (step.op === 'wait' ? step.ms : step.op === 'text' ? typingTime(step.text) : 0),
    0,
  )

/** The steps that let go of every key and button that these press, the last first. */
export const releasesOf = (steps: InputStep[]): Press[] =>
  steps.flatMap((step) => ('down' in step && step.down ? { ...step, down: false } : [])).reverse()

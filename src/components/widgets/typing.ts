import { isAppleDevice } from './key-combos.ts'

const FIELDS = ':is(input, textarea, select, [contenteditable=""], [contenteditable=true])'

/** Whether keys pressed in this element belong to what is typed there: in what was just covered, nobody types. */
export const isTypingTarget = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  !target.closest('[inert]') &&
  ((target instanceof HTMLElement && target.isContentEditable) || !!target.closest(FIELDS))

/** Ctrl+Shift or Alt with a key writes nothing, where AltGr and an Apple's Option do. */
export function isCommand(event: KeyboardEvent): boolean {
  const { ctrlKey, metaKey, shiftKey, altKey } = event
  if (event.getModifierState('AltGraph')) return false
  return ((ctrlKey || metaKey) && (shiftKey || altKey)) || (altKey && !isAppleDevice())
}

/** Whether a key is part of what the person writes in a field. */
export const isWriting = (event: KeyboardEvent): boolean => isTypingTarget(event.target) && !isCommand(event)

interface KeyScope {
  /** Something lies over the window. */
  modalOpen?: boolean
}

/** Whether a plain key ("?", "]", Home) may act; Escape always may, as long as nobody has answered it. */
export function shouldHandleShortcutKey(
  event: KeyboardEvent | undefined,
  { modalOpen }: KeyScope = {},
): boolean {
  if (!event || event.defaultPrevented) return false
  return event.key === 'Escape' || !(modalOpen || isWriting(event))
}

/** For how many milliseconds after a key the person counts as typing. */
const STILL_TYPING = 200

/** Whoever writes pauses no longer between two letters, in milliseconds. */
const STILL_WRITING = 1000

let lastKey = -Infinity
let lastLetter = -Infinity
const note = (event: KeyboardEvent) => {
  lastKey = event.timeStamp
  lastLetter = event.key.length === 1 && isWriting(event) ? lastKey : -Infinity
}
globalThis.addEventListener?.('keydown', note, true)

let lastPress = -Infinity
const notePress = ({ timeStamp }: Event) => {
  lastPress = timeStamp
}
globalThis.addEventListener?.('pointerdown', notePress, true)

/** Whether the last thing that the person did was a key, and no press of the mouse. */
export const worksByKey = (): boolean => lastKey > lastPress

/** The person is in the middle of a sentence: a screen reader would drop what it is told now at the next letter. */
export const isMidSentence = (): boolean => performance.now() - lastLetter < STILL_WRITING

/** Milliseconds since the last key, while the person types. */
export function sinceKey(): number | undefined {
  const since = performance.now() - lastKey
  return since < STILL_TYPING ? since : undefined
}

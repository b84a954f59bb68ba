/**
 * Draws what is near the window and leaves the rest for later, so that a chat of any length opens at once.
 *
 *     const [drawn, place] = useDrawn(isLast)
 *     return <article ref={place}>{drawn ? <Answer … /> : plainText}</article>
 *
 * The element stands there from the start, with `content-visibility: auto` and an estimated size
 * (`contain-intrinsic-size`), and is drawn for good when it comes near, or when there is time: a screen reader jumps
 * from heading to heading, and knows only those that are drawn.
 */
import { type RefObject, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { isMidSentence } from '../widgets/typing.ts'

/** How far outside of what scrolls an element is drawn already. */
const NEAR = '600px'
/** How far it is drawn when there is time: some thirty answers. All that is drawn makes every frame a little longer. */
const REACH = 30_000
/** Milliseconds of one frame. */
const SLICE = 8
/** With so many milliseconds to spare, no frame is due: nothing moves. */
const CALM = 33

/** What draws the elements that are still to come. */
const waiting = new Map<Element, () => void>()
const near = new Set<Element>()
let isPlanned = false
let isRestPlanned = false

/**
 * `now` draws at once; `wait` puts it off, however near the element is. `place` belongs on the element that
 * stands in for what will be drawn.
 */
export function useDrawn<Place extends Element = HTMLElement>(
  now: boolean,
  wait = false,
): [drawn: boolean, place: RefObject<Place | null>] {
  const [drawn, setDrawn] = useState(now)
  const place = useRef<Place>(null)
  if (now && !drawn) setDrawn(true)

  useEffect(() => {
    const element = place.current
    if (drawn || wait || !element) return
    waiting.set(element, () => setDrawn(true))
    const leave = watchToDraw(element)
    return () => {
      waiting.delete(element)
      near.delete(element)
      leave()
    }
  }, [drawn, wait])

  return [drawn || now, place]
}

/**
 * Lays out what is drawn and has `content-visibility: auto`. The engine finds out how high such an element is when it
 * comes into view, and what is being read below it would jump. So it is laid out as soon as it is near.
 */
export function useLaidOut(place: RefObject<HTMLElement | null>, isDrawn = true): void {
  useEffect(() => (isDrawn && place.current ? watchToLayOut(place.current) : undefined), [place, isDrawn])
}

/** Gives what tells `note` when an element comes near or leaves, and returns what ends that. */
function watcher(note: IntersectionObserverCallback) {
  const observers = new WeakMap<Element | Document, IntersectionObserver>()
  return (element: Element) => {
    // The messages have a root of their own: what is around them clips, and seen from the window nothing would be near.
    const root = element.closest('.chat-messages') ?? document
    const options = { root, scrollMargin: NEAR } as IntersectionObserverInit
    if (!observers.has(root)) observers.set(root, new IntersectionObserver(note, options))
    const observer = observers.get(root)!
    observer.observe(element)
    return () => observer.unobserve(element)
  }
}

const watchToDraw = watcher(noteNear)
const watchToLayOut = watcher((entries) => {
  for (const { isIntersecting, target } of entries)
    (target as HTMLElement).style.contentVisibility = isIntersecting ? 'visible' : ''
})

function noteNear(entries: IntersectionObserverEntry[]): void {
  for (const { isIntersecting, target } of entries) {
    if (isIntersecting) near.add(target)
    else near.delete(target)
  }
  plan()
  planRest()
}

function plan(): void {
  if (isPlanned || !near.size) return
  isPlanned = true
  requestAnimationFrame(drawSome)
}

/** As many as one frame has time for. */
function drawSome(): void {
  isPlanned = false
  const end = performance.now() + SLICE
  drawNearest([...near], () => performance.now() < end)
  plan()
}

function planRest(): void {
  if (isRestPlanned || !waiting.size) return
  isRestPlanned = true
  // Some phones have none: they draw only what is near.
  globalThis.requestIdleCallback?.(drawRest)
}

/** What is left of the answer that has the focus is drawn even while another one streams. */
function drawRest(spare: IdleDeadline): void {
  isRestPlanned = false
  const isCalm = spare.timeRemaining() > CALM && !isMidSentence()
  const focused = document.activeElement?.closest('article')
  const due = [...waiting.keys()].filter(
    (element) => focused?.contains(element) || (isCalm && distance(element) < REACH),
  )
  if (isCalm && !due.length) return
  drawNearest(due, () => spare.timeRemaining() > 0)
  planRest()
}

function drawNearest(elements: Element[], hasTime: () => boolean): void {
  const distances = new Map(elements.map((element) => [element, distance(element)]))
  for (const element of elements.sort((a, b) => distances.get(a)! - distances.get(b)!)) {
    near.delete(element)
    const draw = waiting.get(element)
    if (draw) flushSync(draw)
    if (!hasTime()) break
  }
}

const distance = (element: Element) => Math.abs(element.getBoundingClientRect().top - innerHeight / 2)

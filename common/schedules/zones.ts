/** Leads from instants to what the clocks of a time zone show, and back. The platform's zone database does the work. */

import { DAY } from '../time.ts'

/** No date lies further from 1970. */
const LAST_INSTANT = 8.64e15
/** The number of rounds is even, which decides where a time lands that the clocks skip. */
const ROUNDS = 4

interface WallTime {
  year: number
  /** The month, counted from 1. */
  month: number
  day: number
  hour: number
  minute: number
  second: number
}

export const isInstant = (ms: number) => Math.abs(ms) <= LAST_INSTANT

/** A time stamp from outside; null for 0 and for what is no time. */
export function instantOf(value: unknown): number | null {
  const ms = Number(value)
  return ms && isInstant(ms) ? ms : null
}

export function defaultTimezone(): string {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  return timeZone && isTimezone(timeZone) ? timeZone : 'UTC'
}

/** Clocks are kept: making one takes a hundred times as long as asking it. */
const clocks = new Map<string, Intl.DateTimeFormat>()

function clockOf(timeZone: string): Intl.DateTimeFormat {
  const key = timeZone.toLowerCase()
  const clock =
    clocks.get(key) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    })
  clocks.set(key, clock)
  return clock
}

export function isTimezone(name: string): boolean {
  try {
    return !!clockOf(name)
  } catch {
    return false
  }
}

/** The zone of that name, or this PC's where none is named. */
export function timezoneOf(name: unknown): string {
  const zone = String(name || defaultTimezone())
  if (!isTimezone(zone)) throw new Error(`Unknown timezone: ${zone}`)
  return zone
}

/** Day and time as this PC writes them, by the clock of whoever reads them. */
export const dayAndTime = (at: number | string, zone?: unknown) =>
  new Date(at).toLocaleString(undefined, { timeZone: timezoneOf(zone) })

export function tzParts(ms: number, zone: string): WallTime {
  const parts = clockOf(zone).formatToParts(ms)
  const part = (name: keyof WallTime) => Number(parts.find(({ type }) => type === name)!.value)
  return {
    year: part('year'),
    month: part('month'),
    day: part('day'),
    hour: part('hour') % 24,
    minute: part('minute'),
    second: part('second'),
  }
}

/**
 * The instant at which the zone's clocks show that time; fields beyond their range roll over. A time that the
 * clocks show twice, or skip, has exactly one answer too, so that it runs once.
 */
export function wallToUtc(
  year: number,
  month: number,
  day: number,
  hour: number,
  minute: number,
  zone: string,
): number {
  const desired = Date.UTC(year, month - 1, day, hour, minute)
  let guess = desired
  for (let round = 0; round < ROUNDS; round++) {
    const wall = tzParts(guess, zone)
    const off = desired - Date.UTC(wall.year, wall.month - 1, wall.day, wall.hour, wall.minute, wall.second)
    if (!off) return guess
    guess += off
  }
  // Where the clocks skip midnight, a day begins at one o'clock, and not on the evening before.
  const missing = desired - guess - offsetIn(zone, guess)
  return dateIn(zone, guess).getTime() < Math.floor(desired / DAY) * DAY ? guess + missing : guess
}

/** By how many milliseconds the zone's clocks are ahead of UTC. */
export function offsetIn(zone: string, ms: number): number {
  const { year, month, day, hour, minute, second } = tzParts(ms, zone)
  return Date.UTC(year, month - 1, day, hour, minute, second) - Math.floor(ms / 1000) * 1000
}

/** The zone's date at an instant, as midnight in UTC: there every day is as long as the next. */
export function dateIn(zone: string, ms: number): Date {
  const { year, month, day } = tzParts(ms, zone)
  return new Date(Date.UTC(year, month - 1, day))
}

/** The instant of `HH:MM` in the zone, on such a date or some days later. */
export function instantOn(date: Date, time: string, zone: string, daysLater = 0): number {
  const [hour, minute] = time.split(':').map(Number)
  const day = date.getUTCDate() + daysLater
  return wallToUtc(date.getUTCFullYear(), date.getUTCMonth() + 1, day, hour || 0, minute || 0, zone)
}

export const clockTime = (hour: number, minute: number) =>
  [hour, minute].map((part) => String(part).padStart(2, '0')).join(':')

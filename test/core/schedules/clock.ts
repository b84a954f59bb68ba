import { onTestFinished, vi } from 'vitest'

/** Sets the core's clock, which then stands still. Timers are the real ones, as on a PC that has slept. */
export function setClock(time: string): void {
  vi.setSystemTime(utc(time))
  onTestFinished(() => void vi.useRealTimers())
}

export const utc = (time: string) => Date.parse(`${time}Z`)

/** A reminder for 08:00 every day. */
export const DAILY = {
  title: 'Water',
  prompt: 'Water the ferns',
  kind: 'reminder',
  recurrence: { kind: 'daily', time: '08:00' },
  timezone: 'UTC',
}

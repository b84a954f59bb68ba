/** Times of a day and lengths of time, as they stand in a timesheet: "08:30", "1:30 PM", "37:30:00". */
const TIME = /^(-?)(\d+):([0-5]\d)(?::([0-5]\d))?$/
const HALF_DAY = /^(0?\d|1[0-2])(:[0-5]\d(?::[0-5]\d)?) ?([ap])m$/i
const HOUR = 3600

/** Seconds; nothing when it is no time. */
export function readTime(text: string): number | undefined {
  const [, sign, hours, minutes, seconds = 0] = TIME.exec(in24Hours(text)) ?? []
  if (hours) return (sign ? -1 : 1) * (Number(hours) * HOUR + Number(minutes) * 60 + Number(seconds))
}

/** "1:30 PM" as "13:30", by which it can be sorted; any other text as it is. */
export const in24Hours = (text: string): string =>
  text.replace(HALF_DAY, (_, hour, minutes, half) => {
    const hours = (Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0)
    return String(hours).padStart(2, '0') + minutes
  })

/** Whole seconds as "08:30", or "37:30:15". */
export function timeText(time: number, withSeconds = false): string {
  const total = Math.abs(time)
  const parts = [Math.floor(total / 3600), Math.floor(total / 60) % 60]
  if (total % 60 || withSeconds) parts.push(total % 60)
  return (time < 0 ? '-' : '') + parts.map((part) => String(part).padStart(2, '0')).join(':')
}

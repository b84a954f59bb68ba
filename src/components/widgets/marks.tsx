import { LoaderCircle } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { clamp } from '../../../common/numbers.ts'

export type BadgeTone = 'muted' | 'accent' | 'ok' | 'warn' | 'bad' | 'cyan'

/** A word of state. Colour never stands alone: the word says the same. */
export function Badge({ tone = 'muted', children }: { tone?: BadgeTone; children: ReactNode }) {
  return (
    <span className="badge" data-tone={tone}>
      {children}
    </span>
  )
}

export type DotTone = 'ok' | 'warn' | 'bad' | 'off' | 'busy'

export function StatusDot({ tone = 'off', pulse = false }: { tone?: DotTone; pulse?: boolean }) {
  return <i className={`dot ${pulse ? 'pulse' : ''}`} data-tone={tone} />
}

/** Something is at work; a verb stands beside it ("Saving…"). */
export function Spinner({ size = 14 }: { size?: number }) {
  return <LoaderCircle className="spinner" style={{ '--icon': `${size / 16}rem` } as CSSProperties} />
}

export function Kbd({ children }: { children: ReactNode }) {
  return (
    <kbd className="key" dir="ltr">
      {children}
    </kbd>
  )
}

interface MeterProps {
  value: number
  label: string
  tone?: BadgeTone
  /** What a screen reader is told in place of the percentage. */
  count?: { now: number; of: number }
}

/** How far something has come, from 0 to 1; `label` says the same in words. */
export function Meter({ value, label, tone = 'accent', count }: MeterProps) {
  const percent = Math.round(clamp(value, 0, 1) * 100)
  return (
    <div
      className="meter"
      data-tone={tone}
      role="progressbar"
      aria-label={label}
      aria-valuenow={count?.now ?? percent}
      aria-valuemax={count?.of}
    >
      <i style={{ width: `${percent}%` }} />
    </div>
  )
}

import type { ReactNode } from 'react'
import type { PresenceState } from './presence.ts'
import './presence.css'

const TICKS = (
  <g className="presence-ticks">
    <path d="M20 3v2M32 8l-1.4 1.4M37 20h-2" />
    <path d="M32 32l-1.4-1.4M20 37v-2M8 32l1.4-1.4M3 20h2M8 8l1.4 1.4" opacity="0.35" />
  </g>
)
const ORBIT = (
  <g className="presence-orbit">
    <circle cx="20" cy="5" r="2.2" />
    <circle cx="33" cy="27.5" r="2.2" />
    <circle cx="7" cy="27.5" r="2.2" />
  </g>
)
const WAVE = <path className="presence-wave" d="M14 17v6M17 14.5v11M20 12v16M23 14.5v11M26 17v6" />

/** What stands around the core, or on it. */
const SIGNS: Partial<Record<PresenceState['state'], ReactNode>> = {
  streaming: TICKS,
  tool: TICKS,
  reasoning: ORBIT,
  speaking: WAVE,
  listening: WAVE,
  done: <path className="presence-sign" d="M15.8 20.4l2.9 2.9 5.6-6" />,
  error: <path className="presence-sign" d="M16.8 16.8l6.4 6.4M23.2 16.8l-6.4 6.4" />,
}

const TONES: Partial<Record<PresenceState['state'], string>> = {
  approval: 'warn',
  error: 'bad',
  done: 'muted',
  idle: 'muted',
}

export function PresenceOrb({ presence, size }: { presence: PresenceState; size: number }) {
  const { state, reducedMotion } = presence
  return (
    <svg
      className={`presence-orb presence-${state} ${reducedMotion ? 'reduced-motion' : ''}`}
      data-tone={TONES[state] ?? 'accent'}
      width={size}
      height={size}
      viewBox="0 0 40 40"
      aria-hidden="true"
    >
      <circle className="presence-core" cx="20" cy="20" r="9" />
      {SIGNS[state]}
    </svg>
  )
}

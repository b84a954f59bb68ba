import { Pause, Play, SkipBack, SkipForward } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { clamp } from '../../../../common/numbers.ts'
import { IconButton } from '../../widgets/buttons.tsx'
import { Select } from '../../widgets/fields.tsx'

/** Milliseconds on each step, at single speed. */
const STEP_TIME = 800
const SPEEDS = ['1', '4'].map((value) => ({ value, label: `${value}x` }))

interface ReplayControlsProps {
  cursor: number
  count: number
  onMove(cursor: number): void
}

export function ReplayControls({ cursor, count, onMove }: ReplayControlsProps) {
  const [isPlaying, setPlaying] = useState(false)
  const [speed, setSpeed] = useState('1')
  const last = Math.max(0, count - 1)
  if (isPlaying && cursor >= last) setPlaying(false)

  const advance = useEffectEvent(() => onMove(cursor + 1))
  useEffect(() => {
    if (!isPlaying) return
    const timer = setInterval(advance, STEP_TIME / Number(speed))
    return () => clearInterval(timer)
  }, [isPlaying, speed])

  const step = (by: number) => () => {
    setPlaying(false)
    onMove(clamp(cursor + by, 0, last))
  }
  return (
    <fieldset className="agents-bar agents-replay" data-steps aria-label="Replay controls">
      <IconButton icon={SkipBack} className="flip" label="Step back" onClick={step(-1)} />
      <IconButton
        icon={isPlaying ? Pause : Play}
        label={isPlaying ? 'Pause' : 'Play'}
        onClick={() => setPlaying(!isPlaying)}
      />
      <IconButton icon={SkipForward} className="flip" label="Step forward" onClick={step(1)} />
      <Select label="Replay speed" title="Speed" value={speed} onChange={setSpeed} options={SPEEDS} />
      <input
        type="range"
        aria-label="Replay cursor"
        max={last}
        value={cursor}
        onChange={({ target }) => onMove(target.valueAsNumber)}
      />
      <span className="note">
        {count && cursor + 1} of {count}
      </span>
    </fieldset>
  )
}

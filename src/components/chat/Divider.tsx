import { type KeyboardEvent, type PointerEvent, useState } from 'react'
import { clampSplitRatio } from '../../store/split.ts'
import { useAppStore } from '../../store/store.ts'

const STEP = 0.02

const KEYS: Record<string, (ratio: number) => number> = {
  ArrowLeft: (ratio) => ratio - STEP,
  ArrowDown: (ratio) => ratio - STEP,
  ArrowRight: (ratio) => ratio + STEP,
  ArrowUp: (ratio) => ratio + STEP,
  Home: () => 0,
  End: () => 1,
}

/** Shares the width between two panes. */
export function Divider({ ratio }: { ratio: number }) {
  const [isDragged, setDragged] = useState(false)
  const { setSplitRatio } = useAppStore.getState()

  const press = (event: KeyboardEvent) => {
    const move = KEYS[event.key]
    if (!move) return
    event.preventDefault()
    setSplitRatio(clampSplitRatio(move(ratio)))
  }
  const start = (event: PointerEvent<HTMLElement>) => {
    setDragged(true)
    try {
      event.currentTarget.setPointerCapture(event.pointerId)
    } catch {}
  }
  const drag = ({ currentTarget, clientX }: PointerEvent<HTMLElement>) => {
    if (!isDragged) return
    const { left, right, width } = currentTarget.parentElement!.getBoundingClientRect()
    const isRtl = currentTarget.matches(':dir(rtl)')
    setSplitRatio((isRtl ? right - clientX : clientX - left) / width, false)
  }
  const end = () => {
    if (!isDragged) return
    setDragged(false)
    setSplitRatio(useAppStore.getState().split.ratio)
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a line that can be moved
    <div
      className="chat-divider"
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize panes"
      aria-valuemin={30}
      aria-valuemax={70}
      aria-valuenow={Math.round(ratio * 100)}
      tabIndex={0}
      onKeyDown={press}
      onPointerDown={start}
      onPointerMove={drag}
      onPointerUp={end}
      onPointerCancel={end}
    />
  )
}

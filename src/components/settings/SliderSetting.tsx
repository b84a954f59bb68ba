import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { Field } from '../widgets/fields.tsx'
import { changeSettings, type SettingsChange } from './save.ts'

interface SliderSettingProps {
  /** Names the field and its value: "Text size (100%)". */
  label(value: number): string
  value: number
  min: number
  max: number
  change(value: number): SettingsChange
}

/** Saves when it is let go: a new text size would move it away from under the pointer. */
export function SliderSetting({ label, value, change, ...range }: SliderSettingProps) {
  const [held, setHeld] = useState<number | null>(null)
  const slider = useRef<HTMLInputElement>(null)
  const subject = useId()

  const save = useEffectEvent(async () => {
    const chosen = slider.current!.valueAsNumber
    await changeSettings(change(chosen), subject)
    setHeld((now) => (now === chosen ? null : now))
  })
  // React's `onChange` comes at every move; the browser's own comes at the end.
  useEffect(() => {
    const input = slider.current!
    const letGo = () => void save()
    input.addEventListener('change', letGo)
    return () => input.removeEventListener('change', letGo)
  }, [])

  const shown = held ?? value
  return (
    <Field label={label(shown)}>
      <input
        ref={slider}
        type="range"
        step={0.05}
        {...range}
        value={shown}
        onChange={({ target }) => setHeld(target.valueAsNumber)}
      />
    </Field>
  )
}

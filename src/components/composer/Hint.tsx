import { useEffect } from 'react'
import { hints } from '../../slots/composer.ts'
import { announceText } from '../../store/announcer.ts'
import { useAppStore } from '../../store/store.ts'
import { SEPARATOR, useWording, warnings } from './wordings.ts'

/** One line under the message box. A toast takes its place. */
export function Hint() {
  const isCovered = useAppStore((state) => !!state.ui.toast)
  const text = useWording(hints)
  const warning = useWording(warnings)
  useEffect(() => void announceText(warning, 'warning'), [warning])
  return (
    <p dir="auto" className={`composer-hint ${isCovered ? 'invisible' : ''}`} title={text}>
      {text.split(SEPARATOR).map((part, index) => (
        <span key={part}>{index ? SEPARATOR + part : part}</span>
      ))}
    </p>
  )
}

import { hints } from '../../slots/composer.ts'
import { useAppStore } from '../../store/store.ts'
import { SEPARATOR, useWording } from './wordings.ts'

/** One line under the message box. A toast takes its place. */
export function Hint() {
  const isCovered = useAppStore((state) => !!state.ui.toast)
  const text = useWording(hints)
  return (
    <p dir="auto" className={`composer-hint ${isCovered ? 'invisible' : ''}`} title={text}>
      {text.split(SEPARATOR).map((part, index) => (
        <span key={part}>{index ? SEPARATOR + part : part}</span>
      ))}
    </p>
  )
}

import { useComposer } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'

/** What each button adds to the message. */
const REQUESTS = { Simpler: 'Explain that more simply: ', Deeper: 'Go deeper: ' }

export function TutorRequests() {
  const { setText, box } = useComposer()
  function add(words: string) {
    setText((text) => (/\S$/.test(text) ? `${text} ${words}` : text + words))
    box.current?.focus()
  }
  return (
    <span className="flex">
      {Object.entries(REQUESTS).map(([name, words]) => (
        <ActionButton key={name} size="sm" variant="ghost" onClick={() => add(words)}>
          {name}
        </ActionButton>
      ))}
    </span>
  )
}

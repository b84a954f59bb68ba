import { inputClass } from '../widgets/fields.tsx'

/** Where a chat's title is typed; it takes the focus with the old title selected. */
export const TitleField = ({ text, onChange }: { text: string; onChange(text: string): void }) => (
  <input
    className={inputClass}
    aria-label="Chat title"
    autoFocus
    value={text}
    onChange={(event) => onChange(event.target.value)}
    onFocus={(event) => event.target.select()}
  />
)

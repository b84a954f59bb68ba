import { type ReactNode, useId } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { inputClass } from '../widgets/fields.tsx'

interface ShortcutFieldProps {
  /** The accessible names of the field and of its button. */
  name: string
  saveName?: string
  hint: string
  placeholder?: string
  value: string
  isSaving?: boolean
  onChange(value: string): void
  onSave(): void
  /** Further buttons. */
  children?: ReactNode
}

/** A global key combination, typed as text. Half of one must not take effect, so it waits for its button. */
export function ShortcutField(props: ShortcutFieldProps) {
  const { name, saveName, hint, placeholder, value, isSaving, onChange, onSave, children } = props
  const [fieldId, hintId] = [useId(), useId()]
  return (
    <form
      className="field"
      onSubmit={(event) => {
        event.preventDefault()
        onSave()
      }}
    >
      <label htmlFor={fieldId}>Shortcut</label>
      <div className="actions">
        <input
          id={fieldId}
          className={`${inputClass} min-w-60 flex-1`}
          aria-label={name}
          aria-describedby={hintId}
          placeholder={placeholder}
          dir="ltr"
          spellCheck={false}
          autoComplete="off"
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
        <ActionButton type="submit" aria-label={saveName} disabled={isSaving}>
          Save shortcut
        </ActionButton>
        {children}
      </div>
      <small id={hintId}>{hint}</small>
    </form>
  )
}

import { type ComponentProps, type ReactNode, useId } from 'react'
import { inputClass } from '../widgets/fields.tsx'

interface FieldWithSaveProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  label: string
  /** Stands beside the label. */
  badge?: ReactNode
  hint?: string
  value: string
  onChange(value: string): void
  onSave(): void
  /** The button that saves, of the type "submit", and further ones. */
  children: ReactNode
}

/** For a text of which half must not take effect, such as a key: it waits for its button. */
export function FieldWithSave(props: FieldWithSaveProps) {
  const { label, badge, hint, onChange, onSave, children, ...input } = props
  const id = useId()

  return (
    <form className="field" onSubmit={() => onSave()}>
      <div className="flex items-center gap-2">
        <label htmlFor={id}>{label}</label>
        {badge}
      </div>
      <div className="actions">
        <input
          id={id}
          dir="ltr"
          className={`${inputClass} min-w-60 flex-1`}
          autoComplete="off"
          spellCheck={false}
          aria-describedby={hint && `${id}-hint`}
          onChange={({ target }) => onChange(target.value)}
          {...input}
        />
        {children}
      </div>
      {hint && <small id={`${id}-hint`}>{hint}</small>}
    </form>
  )
}

import { useId } from 'react'
import type { FormField } from '../../../common/chats/structured.ts'
import { textOf } from '../../../common/text.ts'
import { inputClass, Select } from '../widgets/fields.tsx'

interface FormFieldViewProps {
  field: FormField
  value: unknown
  error?: string
  onChange(value: string | boolean): void
}

export function FormFieldView(props: FormFieldViewProps) {
  const { field, error } = props
  const id = useId()
  const label = (
    <label htmlFor={id}>
      {field.label}
      {field.required && ' *'}
    </label>
  )
  return (
    <div className="forms-field" data-type={field.type}>
      {field.type !== 'checkbox' && label}
      <Control id={id} {...props} />
      {field.type === 'checkbox' && label}
      {error && (
        <p id={`${id}-error`} role="alert">
          {error}
        </p>
      )}
    </div>
  )
}

function Control({ id, field, value, error, onChange }: FormFieldViewProps & { id: string }) {
  const { type, name, required, options = [] } = field
  // No `name`: one such as "addEventListener" would hide that member of the form.
  const shared = {
    id,
    'data-field': name,
    'aria-required': required,
    'aria-invalid': !!error,
    'aria-describedby': error && `${id}-error`,
  }
  const text = textOf(value)
  if (type === 'checkbox')
    return (
      <input
        {...shared}
        type="checkbox"
        checked={value === true}
        onChange={({ target }) => onChange(target.checked)}
      />
    )
  if (type === 'select') {
    const choices = [...new Set(options)].filter(Boolean).map((option) => ({ value: option, label: option }))
    return (
      <Select
        {...shared}
        value={text}
        options={[{ value: '', label: 'Choose…' }, ...choices]}
        onChange={onChange}
      />
    )
  }
  const box = {
    ...shared,
    className: inputClass,
    value: text,
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  }
  if (type === 'textarea') return <textarea {...box} dir="auto" rows={4} />
  // A text box: a number box would keep "12abc" to itself, and pass for empty.
  return (
    <input {...box} dir="auto" inputMode={type === 'number' ? 'decimal' : undefined} autoComplete="off" />
  )
}

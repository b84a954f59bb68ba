import type { Option } from '../../widgets/fields.tsx'

interface ToolSelectProps {
  label: string
  value: string
  onChange(value: string): void
  options: Option[]
}

/** A choice in the row under the message box. */
export function ToolSelect({ label, value, onChange, options }: ToolSelectProps) {
  return (
    <select
      className="composer-tool"
      aria-label={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    >
      {options.map((option) => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </select>
  )
}

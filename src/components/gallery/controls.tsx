/** What both sections of the panel have. */
import { inputClass, type Option } from '../widgets/fields.tsx'

/** One text searches both sections. */
export interface Search {
  search: string
  onSearch(text: string): void
}

export const SearchBox = ({ label, hint, search, onSearch }: Search & { label: string; hint: string }) => (
  <input
    type="search"
    className={inputClass}
    aria-label={label}
    placeholder={hint}
    value={search}
    onChange={(event) => onSearch(event.target.value)}
  />
)

interface ChipsProps {
  label: string
  options: Option[]
  value: string
  onChange(value: string): void
}

export const Chips = ({ label, options, value, onChange }: ChipsProps) => (
  <fieldset className="gallery-chips" aria-label={label}>
    {options.map((option) => (
      <button
        key={option.value}
        type="button"
        className="chip"
        aria-pressed={option.value === value}
        onClick={() => onChange(option.value)}
      >
        {option.label}
      </button>
    ))}
  </fieldset>
)

/** What both sections of the panel have. */
import { inputClass } from '../widgets/fields.tsx'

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

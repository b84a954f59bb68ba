/** What both sections of the panel have. */
import { textInput } from '../widgets/fields.tsx'

/** One text searches both sections. */
export interface Search {
  search: string
  onSearch(text: string): void
}

export const SearchBox = ({ label, hint, search, onSearch }: Search & { label: string; hint: string }) => (
  <input type="search" {...textInput(search, onSearch)} aria-label={label} placeholder={hint} />
)

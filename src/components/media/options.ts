import type { Option } from '../widgets/fields.tsx'

export const SHAPES = {
  portrait: 'Portrait 4:5',
  square: 'Square 1:1',
  landscape: 'Landscape 16:9',
  vertical: 'Vertical 9:16',
}

/** For a `Select` or a `Switcher`, from names by their values. */
export const optionsOf = (names: Record<string, string>): Option[] =>
  Object.entries(names).map(([value, label]) => ({ value, label }))

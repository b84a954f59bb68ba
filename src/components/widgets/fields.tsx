import {
  type ChangeEvent,
  type ComponentProps,
  cloneElement,
  type ReactElement,
  type ReactNode,
  useId,
} from 'react'

/** The one look of text inputs, text areas and selects. */
export const inputClass = 'input'

/** Ties an input or a text area to its text: `<input {...textInput(name, setName)} />` */
export const textInput = (value: string | number, onChange: (text: string) => void) => ({
  className: inputClass,
  value,
  onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(target.value),
})

interface SearchBoxProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string
  /** Stands in the empty box, in place of the label. */
  hint?: string
  text: string
  onChange(text: string): void
}

export const SearchBox = ({ label, hint = label, text, onChange, ...rest }: SearchBoxProps) => (
  <input type="search" {...textInput(text, onChange)} aria-label={label} placeholder={hint} {...rest} />
)

interface FieldProps {
  label: ReactNode
  hint?: ReactNode
  /** The control. */
  children: ReactElement<{ 'aria-describedby'?: string }>
}

export function Field({ label, hint, children }: FieldProps) {
  const hintId = useId()
  return (
    <div className="field">
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the control is the child */}
      <label>
        {label}
        {hint ? cloneElement(children, { 'aria-describedby': hintId }) : children}
      </label>
      {hint && <small id={hintId}>{hint}</small>}
    </div>
  )
}

export interface Option {
  value: string
  label: string
}

interface SelectProps extends Omit<ComponentProps<'select'>, 'onChange' | 'value'> {
  value: string
  onChange(value: string): void
  options: Option[]
  /** The select's accessible name; inside a `Field` the field's label is enough. */
  label?: string
  /** The class of one that is no field. */
  look?: string
}

export function Select({ onChange, options, label, look, className = '', ...rest }: SelectProps) {
  return (
    <select
      className={`${look ?? inputClass} ${className}`}
      aria-label={label}
      onChange={(event) => onChange(event.target.value)}
      {...rest}
    >
      {options.map((option) => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </select>
  )
}

interface SwitchRowProps {
  checked?: boolean
  onChange(checked: boolean): void
  label: string
  /** The switch's accessible name, where the label alone says too little. */
  name?: string
  description?: string
}

/** Takes effect at once; for a choice that is sent with others, use a checkbox. */
export function SwitchRow({ checked = false, onChange, label, name, description }: SwitchRowProps) {
  return (
    <label className="option">
      <span>
        {label}
        {description && <small>{description}</small>}
      </span>
      <input
        type="checkbox"
        role="switch"
        className="switch"
        aria-label={name ?? label}
        aria-description={description}
        aria-checked={checked}
        checked={checked}
        onChange={() => onChange(!checked)}
      />
    </label>
  )
}

interface SwitcherProps {
  value: string
  onChange(value: string): void
  options: Option[]
  /** Names the group ("Swarm view"). */
  label: string
}

/** A few ways to see the same thing, side by side. */
export function Switcher({ value, onChange, options, label }: SwitcherProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are buttons, not fields
    <span className="switcher" role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </span>
  )
}

interface ChipsProps<Value extends string> {
  options: readonly (Value | { value: Value; label: string })[]
  /** One value, or several. */
  chosen: Value | readonly Value[]
  onPress(value: Value): void
  /** What a screen reader reads, where the word on the chip alone says too little. */
  nameOf?(value: Value): string
}

/** Choices side by side that stay in sight. What they are about, the group around them says. */
export const Chips = <Value extends string>({ options, chosen, onPress, nameOf }: ChipsProps<Value>) =>
  options.map((option) => {
    const { value, label } = typeof option === 'string' ? { value: option, label: option } : option
    return (
      <button
        key={value}
        type="button"
        className="chip"
        aria-label={nameOf?.(value)}
        aria-pressed={[chosen].flat().includes(value)}
        onClick={() => onPress(value)}
      >
        {label}
      </button>
    )
  })

/** What is chosen after a press: the value joins the others, or leaves them. */
export const flipped = <Value,>(chosen: readonly Value[], value: Value): Value[] =>
  chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value]

/** For a `Select` that filters by tag: "All tags", which is the empty value, then each tag once. */
export function tagOptions(records: { tags: string[] }[]): Option[] {
  const tags = [...new Set(records.flatMap(({ tags }) => tags))].sort()
  return [{ value: '', label: 'All tags' }, ...tags.map((tag) => ({ value: tag, label: tag }))]
}

/** The options of a table from value to label. */
export const optionsOf = (labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

import { textInput } from './fields.tsx'

type TextKeys<Form> = { [Key in keyof Form]: string extends Form[Key] ? Key : never }[keyof Form]

/**
 * Ties inputs and text areas to the texts of one record:
 *
 *     const text = formTexts(form, setForm)
 *     <input {...text('title')} />
 */
export const formTexts =
  <Form extends object>(form: Form, onChange: (form: Form) => void) =>
  (key: TextKeys<Form>) =>
    textInput(form[key] as string, (text) => onChange({ ...form, [key]: text }))

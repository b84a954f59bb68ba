import { useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import type { PromptTemplate } from '../../../common/prompt-library/template.ts'
import { placeholderOf } from '../../../common/prompt-library/variables.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { useEscape } from '../widgets/layers.ts'
import './prompt-library.css'
import { bringIntoView } from '../widgets/in-view.ts'

const HINT =
  'Use {{{{ to write a literal {{ }}. Tab moves between fields. Enter inserts without sending. Esc cancels.'

/** Values by the names of their variables. A map, since "constructor" is a good name for one. */
export type Values = ReadonlyMap<string, string>

export interface Filling {
  template: PromptTemplate
  values: Values
}

interface TemplateFillFormProps extends Filling {
  onValues(values: Values): void
  /** Gets the finished text, after its use was counted. */
  onInsert(text: string): void
  onCancel(): void
}

export function TemplateFillForm({ template, values, onValues, onInsert, onCancel }: TemplateFillFormProps) {
  const { id, title, variables } = template
  const [error, setError] = useState('')
  const [isSending, setSending] = useState(false)
  const left = variables.filter((name) => !values.get(name)?.trim())
  useEscape(true, onCancel)

  async function insert(): Promise<void> {
    if (isSending) return
    setSending(true)
    await useAppStore
      .getState()
      .fillTemplate(id, Object.fromEntries(values))
      .then(onInsert, (error) => setError(errorText(error)))
    setSending(false)
  }

  return (
    <form
      // Under the last card of a list, the focus alone would bring only the first field into sight.
      ref={bringIntoView}
      className="prompt-library-form stack"
      aria-label={`Fill template ${title}`}
      onSubmit={insert}
    >
      <header>
        <h3>Fill {title}</h3>
        <small>{left.length ? `${left.length} left: ${left.join(', ')}` : 'Ready to insert'}</small>
      </header>
      {variables.length > 0 && (
        <div className="columns">
          {variables.map((name, at) => (
            <Field key={name} label={placeholderOf(name)}>
              <input
                {...textInput(values.get(name) ?? '', (text) => onValues(new Map(values).set(name, text)))}
                dir="auto"
                aria-label={name}
                placeholder={`Value for ${name}`}
                autoFocus={at === 0}
              />
            </Field>
          ))}
        </div>
      )}
      <ErrorLine text={error} />
      <small>{HINT}</small>
      <div className="actions">
        <ActionButton
          type="submit"
          size="sm"
          variant="primary"
          aria-label={`Insert template ${title}`}
          autoFocus={!variables.length}
          disabled={left.length > 0}
        >
          Insert
        </ActionButton>
        <ActionButton size="sm" variant="ghost" aria-label="Cancel filling template" onClick={onCancel}>
          Cancel
        </ActionButton>
      </div>
    </form>
  )
}

import { useState } from 'react'
import { fillVariables, type GalleryUse } from '../../../common/gallery/items.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { putInComposer } from './into-chat.ts'

export type PromptUse = Extract<GalleryUse, { kind: 'prompt' }>

export function PromptFillDialog({ use, onClose }: { use: PromptUse; onClose(): void }) {
  const [values, setValues] = useState(new Map<string, string>())

  function put(): void {
    putInComposer(fillVariables(use.text, values), 'Filled prompt put in the composer')
  }

  return (
    <ModalDialog open title={`Fill in: ${use.item.title}`} onClose={onClose}>
      <form className="stack gap-4" onSubmit={put}>
        {use.variables.map((name, at) => (
          <Field key={name} label={name}>
            <input
              {...textInput(values.get(name) ?? '', (text) => setValues(new Map(values).set(name, text)))}
              dir="auto"
              autoFocus={at === 0}
            />
          </Field>
        ))}
        <div className="actions">
          <ActionButton type="submit" variant="primary">
            Put in composer
          </ActionButton>
          <ActionButton variant="ghost" onClick={onClose}>
            Cancel
          </ActionButton>
        </div>
      </form>
    </ModalDialog>
  )
}

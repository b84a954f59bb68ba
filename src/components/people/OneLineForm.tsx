import type { ComponentProps } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'

interface OneLineFormProps extends Pick<ComponentProps<'input'>, 'aria-label' | 'placeholder' | 'autoFocus'> {
  /** The name under which what is typed waits. */
  keptAs: string
  /** What the button says. */
  verb: string
  isBusy: boolean
  /** Gives whether the text was saved; only then is the box emptied. */
  onSave(text: string): Promise<boolean>
}

export function OneLineForm({ keptAs, verb, isBusy, onSave, ...box }: OneLineFormProps) {
  const [text, setText] = useKeptState(keptAs, '')
  async function save() {
    if (await onSave(text.trim())) setText((now) => (now === text ? '' : now))
  }
  return (
    <form className="actions items-stretch people-line" onSubmit={save}>
      <input {...textInput(text, setText)} {...box} />
      <ActionButton type="submit" variant="primary" disabled={!text.trim() || isBusy}>
        {verb}
      </ActionButton>
    </form>
  )
}

import { type ComponentProps, useId } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { useWork } from '../widgets/work.ts'

interface SendLineProps extends ComponentProps<'input'> {
  /** The name under which a half-written text waits while the line is not shown. */
  keptAs: string
  /** Stands above the line. */
  label?: string
  button: ComponentProps<typeof ActionButton>
  send(text: string): Promise<unknown>
}

/** A line of text and its button. The text stays until it has been taken; a failure is told in a toast. */
export function SendLine({ keptAs, label, button, send, ...input }: SendLineProps) {
  const id = useId()
  const [text, setText] = useKeptState(keptAs, '')
  const { busy, run } = useWork()
  async function submit(): Promise<void> {
    if (await run('send', () => send(text))) setText((now) => (now === text ? '' : now))
  }
  return (
    <form className="agents-bar" onSubmit={submit}>
      {label && <label htmlFor={id}>{label}</label>}
      <input id={id} {...textInput(text, setText)} {...input} />
      <ActionButton type="submit" size="sm" disabled={input.disabled || !text.trim() || !!busy} {...button} />
    </form>
  )
}

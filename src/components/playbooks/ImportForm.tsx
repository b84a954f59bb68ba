import { useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { parsePlaybook } from '../../../common/playbooks/markdown.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { FileButton } from '../widgets/FileButton.tsx'
import { Field } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'

const EXAMPLE =
  '# My playbook\n\nFor: what it does\n\nKeywords: a, b\n\n## Steps\n\n1. First step\n2. Second step'

/** Closed, it keeps what was pasted. */
export function ImportForm({ isOpen, onClose }: { isOpen: boolean; onClose(): void }) {
  const [text, setText] = useKeptState('playbook-import', '')
  const [error, setError] = useState('')
  const [isSending, setSending] = useState(false)
  if (!isOpen) return null

  function write(text: string): void {
    setText(text)
    setError('')
  }
  function close(): void {
    setError('')
    onClose()
  }
  async function send(): Promise<void> {
    const { importPlaybook, toast } = useAppStore.getState()
    setSending(true)
    try {
      await importPlaybook(parsePlaybook(text))
      setText('')
      close()
      toast('Playbook imported', 'ok')
    } catch (error) {
      setError(errorText(error))
    }
    setSending(false)
  }

  return (
    <form className="card stack playbooks-card" onSubmit={send}>
      <Field label="Paste a playbook (.md or JSON) or choose a file">
        <textarea
          className="input playbooks-lines"
          aria-label="Playbook to import"
          rows={8}
          autoFocus
          placeholder={EXAMPLE}
          value={text}
          onChange={(event) => write(event.target.value)}
        />
      </Field>
      <FileButton
        accept=".md,.markdown,.txt,.json,text/plain,application/json"
        onFile={(file) => file.text().then(write, () => setError('That file could not be read.'))}
      >
        Choose a playbook file
      </FileButton>
      <ErrorLine text={error} />
      <div className="actions">
        <ActionButton type="submit" size="sm" variant="primary" disabled={!text.trim() || isSending}>
          Import now
        </ActionButton>
        <ActionButton size="sm" variant="ghost" aria-label="Cancel import" onClick={close}>
          Cancel
        </ActionButton>
      </div>
      <p>
        Importing creates a new playbook (private) with the steps as plain text. Nothing in the file is ever
        run.
      </p>
    </form>
  )
}

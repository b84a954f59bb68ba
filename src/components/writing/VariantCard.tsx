import { flushSync } from 'react-dom'
import type { Variant } from '../../../common/writing.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer, useTyped } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { copyToClipboard } from '../widgets/copy.ts'

export function VariantCard({ variant: { label, text, note, words } }: { variant: Variant }) {
  const { setText, box } = useComposer()
  const draft = useTyped()
  const { before, selection, start } = useAppStore((state) => state.writing)
  const { toast, closeWriting } = useAppStore.getState()
  const name = label.toLowerCase()

  function take({ forEditing }: { forEditing: boolean }): void {
    if (!draft.startsWith(selection, start)) {
      toast('Your draft has changed. Copy the version instead.', 'bad')
      return
    }
    // The box must hold the new text before a part of it can be selected.
    flushSync(() => {
      setText(draft.slice(0, start) + text + draft.slice(start + selection.length))
      closeWriting()
    })
    const end = start + text.length
    box.current?.focus()
    box.current?.setSelectionRange(forEditing ? start : end, end)
    toast(forEditing ? 'Loaded into your draft for editing' : `Used the ${name} version`, 'ok')
  }

  async function copy(): Promise<void> {
    if (await copyToClipboard(text)) toast(`Copied the ${name} version`, 'ok')
    else toast('Copy failed. Select the text and copy it by hand.', 'bad')
  }

  return (
    <article className="writing-variant" aria-label={`${label} variant`}>
      <header>
        <h3>{label}</h3>
        <span
          className="note"
          role="img"
          aria-label={`${words} words, ${words > before ? 'up' : 'down'} from ${before} words`}
        >
          {before} → {words} words
        </span>
      </header>
      <p className="note">{note || 'Polished for tone and clarity.'}</p>
      <blockquote dir="auto">{text}</blockquote>
      <footer>
        <ActionButton size="sm" variant="soft" onClick={() => take({ forEditing: false })}>
          Use {name}
        </ActionButton>
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label={`Edit ${name}`}
          onClick={() => take({ forEditing: true })}
        >
          Edit
        </ActionButton>
        <ActionButton size="sm" variant="ghost" aria-label={`Copy ${name}`} onClick={copy}>
          Copy
        </ActionButton>
      </footer>
    </article>
  )
}

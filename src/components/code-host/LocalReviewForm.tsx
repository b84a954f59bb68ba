import { ActionButton } from '../widgets/buttons.tsx'
import { Field, inputClass } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'

interface LocalReviewFormProps {
  /** A review runs, of these changes or of a pull request. */
  isBusy: boolean
  onRun(folder: string, base: string): Promise<void>
}

const PLAIN_TEXT = { className: inputClass, dir: 'ltr', spellCheck: false }

export function LocalReviewForm({ isBusy, onRun }: LocalReviewFormProps) {
  const [folder, setFolder] = useKeptState('review-folder', '')
  const [base, setBase] = useKeptState('review-base', 'HEAD')
  const { busy, run } = useWork()

  return (
    <form
      className="stack"
      aria-label="Local review"
      onSubmit={() => run('review', () => onRun(folder, base))}
    >
      <h3>Local review</h3>
      <p className="note">Review an unpushed branch with git diff, no GitHub PR needed.</p>
      <Field label="Folder">
        <input
          {...PLAIN_TEXT}
          aria-label="Local repo folder"
          placeholder={String.raw`C:\path\to\repo or ~/repo`}
          value={folder}
          onChange={(event) => setFolder(event.target.value)}
        />
      </Field>
      <Field label="Base">
        <input
          {...PLAIN_TEXT}
          aria-label="Base branch or ref"
          placeholder="HEAD or main"
          value={base}
          onChange={(event) => setBase(event.target.value)}
        />
      </Field>
      <div className="actions">
        <ActionButton type="submit" size="sm" variant="primary" disabled={!folder.trim() || isBusy || !!busy}>
          {busy && <Spinner />}
          {busy ? 'Reviewing…' : 'Run local review'}
        </ActionButton>
      </div>
    </form>
  )
}

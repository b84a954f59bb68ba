import type { GalleryKind } from '../../../common/gallery/items.ts'
import { DEFAULT_MODEL } from '../../../common/models/default-model.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, Select } from '../widgets/fields.tsx'
import { formTexts } from '../widgets/form-texts.ts'
import { useKeptState } from '../widgets/kept-state.ts'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { type GalleryDraft, galleryKindLabels, KINDS, requestOf } from './draft.ts'

export function GalleryItemEditor({ start, onClose }: { start: GalleryDraft; onClose(): void }) {
  const [draft, setDraft, forget] = useKeptState(`gallery ${start.id ?? ''}`, start)
  const { id, kind, title } = draft
  const text = formTexts(draft, setDraft)
  const { busy, run } = useWork()

  async function save(): Promise<void> {
    const { saveGalleryItem } = useAppStore.getState()
    if (await run('save', () => saveGalleryItem(requestOf(draft)), 'Saved to the Gallery')) close()
  }

  function close(): void {
    forget()
    onClose()
  }

  return (
    <ModalDialog open title={`${id ? 'Edit' : 'New'} ${galleryKindLabels[kind]}`} onClose={onClose}>
      <form className="stack gap-4" onSubmit={save}>
        <Field label="Kind">
          <Select
            options={KINDS}
            value={kind}
            // An item keeps its kind for life.
            disabled={!!id}
            onChange={(kind) => setDraft({ ...draft, kind: kind as GalleryKind })}
          />
        </Field>
        <Field label="Title">
          <input {...text('title')} autoFocus />
        </Field>
        <Field label="Description">
          <input {...text('description')} />
        </Field>
        <Field label="Tags (comma separated)">
          <input {...text('tags')} />
        </Field>
        {kind === 'playbook' && (
          <Field label="Steps (one per line)">
            <textarea {...text('steps')} rows={8} />
          </Field>
        )}
        {kind === 'persona' && (
          <>
            <Field label="Instructions">
              <textarea {...text('instructions')} rows={8} dir="auto" />
            </Field>
            <div className="columns">
              <Field label="Preferred model (optional)">
                <input {...text('model')} placeholder={DEFAULT_MODEL.id} />
              </Field>
              <Field label="Tool groups (comma separated)">
                <input {...text('tools')} />
              </Field>
            </div>
          </>
        )}
        {kind === 'prompt' && (
          <Field label="Prompt text (use {{variables}})">
            <textarea {...text('text')} rows={8} dir="auto" />
          </Field>
        )}
        <div className="actions">
          <ActionButton type="submit" variant="primary" disabled={!title.trim() || !!busy}>
            {busy && <Spinner />} {busy ? 'Saving…' : 'Save'}
          </ActionButton>
          <ActionButton variant="ghost" onClick={close}>
            Cancel
          </ActionButton>
        </div>
      </form>
    </ModalDialog>
  )
}

import { type BrowserIdentity, emptyIdentityProfile, identityProfileFields } from '../../../common/browser.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field } from '../widgets/fields.tsx'
import { formTexts } from '../widgets/form-texts.ts'
import { useKeptState } from '../widgets/kept-state.ts'
import { useWork } from '../widgets/work.ts'

/** An identity without an id is a new one. */
export type EditedIdentity = Partial<Pick<BrowserIdentity, 'id' | 'name' | 'profile'>>

interface IdentityEditorProps {
  identity: EditedIdentity
  onSaved(id: string): void
  onCancel(): void
}

export function IdentityEditor({ identity, onSaved, onCancel }: IdentityEditorProps) {
  const [form, setForm, forget] = useKeptState(`identity ${identity.id}`, {
    name: identity.name ?? '',
    ...emptyIdentityProfile,
    ...identity.profile,
  })
  const { busy, run } = useWork()
  const text = formTexts(form, setForm)

  async function save() {
    const { name, ...profile } = form
    if (!name.trim()) return useAppStore.getState().toast('Give this identity a name.', 'bad')
    const body = { id: identity.id, name: name.trim(), profile }
    await run('save', async () => {
      const { id } = await post<BrowserIdentity>('/api/identities', body)
      forget()
      onSaved(id)
    })
  }

  function cancel(): void {
    forget()
    onCancel()
  }

  return (
    <form className="card" aria-label="Identity editor" onSubmit={save}>
      <h2>{identity.id ? 'Edit identity' : 'New identity'}</h2>
      <Field label="Name">
        <input
          {...text('name')}
          aria-label="Identity name"
          placeholder="e.g. Zavoru Zozeva Public"
          autoFocus
        />
      </Field>
      <div className="columns">
        {identityProfileFields.map(({ key, label }) => (
          <Field key={key} label={label}>
            <input {...text(key)} />
          </Field>
        ))}
      </div>
      <div className="actions">
        <ActionButton type="submit" variant="primary" disabled={!!busy}>
          Save identity
        </ActionButton>
        <ActionButton variant="ghost" aria-label="Cancel editing identity" onClick={cancel}>
          Cancel
        </ActionButton>
      </div>
    </form>
  )
}

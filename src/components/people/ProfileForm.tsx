import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import type { ProfileProps } from './Profile.tsx'

const LINES = [
  ['name', 'Name'],
  ['relationship', 'Relationship'],
  ['org', 'Organization'],
  ['role', 'Role'],
  ['phone', 'Phone'],
  ['email', 'Email'],
  ['website', 'Website'],
] as const

type PersonForm = Record<(typeof LINES)[number][0] | 'notes', string>

/**
 * Holds and sends only what was typed, also while it is closed. The other fields follow the profile, so that
 * saving never undoes what the assistant has learned meanwhile.
 */
export function ProfileForm({ person, work: { busy, run }, isOpen }: ProfileProps & { isOpen: boolean }) {
  const [typed, setTyped] = useKeptState<Partial<PersonForm>>(`person ${person.id}`, {})
  if (!isOpen) return null

  const form: PersonForm = { ...person, ...person.contact, ...typed }
  const control = (field: keyof PersonForm) =>
    textInput(form[field], (text) => setTyped({ ...typed, [field]: text }))

  async function save() {
    const isSaved = await run(
      'save',
      () => useAppStore.getState().updatePerson(person.id, typed),
      'Profile saved',
    )
    if (isSaved) setTyped((now) => (now === typed ? {} : now))
  }

  return (
    <form className="stack gap-3" onSubmit={save}>
      <div className="columns">
        {LINES.map(([field, label]) => (
          <Field key={field} label={label}>
            <input required={field === 'name'} {...control(field)} />
          </Field>
        ))}
      </div>
      <Field label="Notes">
        <textarea rows={3} {...control('notes')} />
      </Field>
      <div className="actions">
        <ActionButton type="submit" variant="primary" disabled={!!busy}>
          Save profile
        </ActionButton>
      </div>
    </form>
  )
}

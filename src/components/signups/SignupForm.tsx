import { useState } from 'react'
import { SIGNUP_NEEDS, type SignupItem } from '../../../common/signups.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Chips, Field, flipped } from '../widgets/fields.tsx'
import { formTexts } from '../widgets/form-texts.ts'
import { useKeptState } from '../widgets/kept-state.ts'

export type NewSignup = Pick<SignupItem, 'site' | 'url' | 'identity' | 'needs' | 'notes'>

const EMPTY: NewSignup = { site: '', url: '', identity: '', needs: [], notes: '' }

interface SignupFormProps {
  /** A closed form keeps what was typed. */
  isOpen: boolean
  /** Gives whether the sign-up was saved. */
  onSave(signup: NewSignup): Promise<boolean>
  onClose(): void
}

export function SignupForm({ isOpen, onSave, onClose }: SignupFormProps) {
  const [draft, setDraft] = useKeptState('new-signup', EMPTY)
  const [isSaving, setSaving] = useState(false)
  if (!isOpen) return null
  const { needs } = draft

  const text = formTexts(draft, setDraft)

  async function save() {
    const [site, url, identity, notes] = [draft.site, draft.url, draft.identity, draft.notes].map((typed) =>
      typed.trim(),
    )
    if (!site && !url) return useAppStore.getState().toast('Type a site name or an address first', 'bad')
    setSaving(true)
    const isSaved = await onSave({ site, url, identity, needs, notes })
    setSaving(false)
    if (!isSaved) return
    setDraft(EMPTY)
    onClose()
  }

  return (
    <form className="card stack signups-form" aria-label="New site" onSubmit={save}>
      <Field label="Site">
        <input {...text('site')} placeholder="e.g. Example Permits" autoFocus />
      </Field>
      <Field label="Address">
        <input {...text('url')} placeholder="https://example.com/signup" inputMode="url" spellCheck={false} />
      </Field>
      <Field label="Sign in as">
        <input {...text('identity')} placeholder="e.g. Orvane LLC" />
      </Field>
      <fieldset>
        <legend>What it needs</legend>
        <div className="actions">
          <Chips
            options={SIGNUP_NEEDS}
            chosen={needs}
            onPress={(need) => setDraft({ ...draft, needs: flipped(needs, need) })}
            nameOf={(need) => `Needs ${need}`}
          />
        </div>
      </fieldset>
      <Field label="Notes">
        <textarea {...text('notes')} rows={3} placeholder="Anything the agent should know" />
      </Field>
      <div className="actions">
        <ActionButton type="submit" variant="primary" aria-label="Save this site" disabled={isSaving}>
          Save site
        </ActionButton>
        <ActionButton variant="ghost" aria-label="Cancel adding a site" onClick={onClose}>
          Cancel
        </ActionButton>
      </div>
    </form>
  )
}

import { useState } from 'react'
import { api } from '../../api/client.ts'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { FieldWithSave } from './FieldWithSave.tsx'

interface SecretFieldProps {
  /** The slot in which the key is kept. */
  name: string
  label: string
  hint?: string
  /** Shown while nothing is saved. */
  placeholder?: string
  /** Called after the key was saved or removed. */
  onSaved?(): void
}

const LOST = 'The saved key cannot be read on this PC. Enter it anew.'
const LOCKED =
  'The saved key cannot be read, since this PC has no unlocked keyring. Unlock it and start Brennic AI again, or enter the key anew.'

/** A key that is saved and never comes back. */
export function SecretField({ name, label, hint, placeholder, onSaved }: SecretFieldProps) {
  const isSet = useAppStore((state) => !!state.secrets[name])
  const isLost = useAppStore((state) => state.lostKeys.includes(name))
  const [typed, setTyped] = useState('')
  // A member of an organisation does not hear whether the host has a keyring.
  const hasKeyring = useAppStore((state) => state.weblink?.keyring)
  const { busy, run } = useWork()
  const t = useUiText()

  async function store(value: string): Promise<void> {
    const put = () => api('/api/secrets', { method: 'PUT', body: { [name]: value } })
    const isDone = await run('save', put, `${label} ${value ? savedWording(hasKeyring) : 'removed'}`)
    if (!isDone) return
    setTyped('')
    void useAppStore.getState().refreshStatus()
    onSaved?.()
  }

  return (
    <FieldWithSave
      label={label}
      badge={
        isLost ? (
          <Badge tone="warn">Cannot be read</Badge>
        ) : (
          <Badge tone={isSet ? 'ok' : 'muted'}>{isSet ? 'Saved' : 'Not set'}</Badge>
        )
      }
      hint={isLost ? (hasKeyring === false ? LOCKED : LOST) : hint}
      type="password"
      placeholder={isSet ? '•••••••• (saved)' : placeholder}
      value={typed}
      onChange={setTyped}
      onSave={() => store(typed.trim())}
    >
      <ActionButton type="submit" variant="primary" disabled={!typed.trim() || !!busy}>
        {t('save')}
      </ActionButton>
      {isSet && (
        <ActionButton
          variant="ghost"
          aria-label={`Remove ${label}`}
          disabled={!!busy}
          onClick={() => void store('')}
        >
          Remove
        </ActionButton>
      )}
    </FieldWithSave>
  )
}

function savedWording(hasKeyring?: boolean): string {
  if (hasKeyring) return 'saved (encrypted)'
  return hasKeyring === false
    ? 'saved, but not encrypted: this PC has no unlocked keyring. Only your account can read it.'
    : 'saved'
}

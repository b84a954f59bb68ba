import { Plus } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import {
  type CredentialEntry,
  type CredentialForm,
  type CredentialGroup,
  GENERAL_SERVICE,
  MAX_PASSWORD,
  PASSWORD_TOO_LONG,
} from '../../../common/credentials.ts'
import { errorText } from '../../../common/errors.ts'
import { countNoun } from '../../../common/text.ts'
import { api, post } from '../../api/client.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { useWork } from '../widgets/work.ts'
import { LoginForm } from './LoginForm.tsx'
import { LoginRow } from './LoginRow.tsx'
import './vaults.css'

async function saveLogin(form: CredentialForm, id?: string): Promise<void> {
  if (form.password.length > MAX_PASSWORD) throw new Error(PASSWORD_TOO_LONG)
  await (id
    ? post(`/api/vault/${id}`, form)
    : post('/api/vault', { ...form, service: form.service.trim() || GENERAL_SERVICE }))
}

function useGroups() {
  const [groups, setGroups] = useState<CredentialGroup[]>()
  const [error, setError] = useState('')
  const load = useCallback(async () => {
    try {
      setGroups((await api<{ groups: CredentialGroup[] }>('/api/vault')).groups)
      setError('')
    } catch (failure) {
      setGroups((shown) => shown ?? [])
      setError(errorText(failure) || 'Could not load the vault.')
    }
  }, [])
  useEffect(() => void load(), [load])
  return { groups, error, load }
}

export function VaultSection() {
  const { groups, error, load } = useGroups()
  /** The form that is open; that of a new login has no id. */
  const [form, setForm] = useState<{ id?: string }>()
  const [confirmingId, setConfirmingId] = useState<string>()
  const { busy, run } = useWork()
  const isAdding = !!form && !form.id

  function act(name: string, request: () => Promise<unknown>, success?: string) {
    const work = async () => {
      await request()
      await load()
      setConfirmingId(undefined)
      if (name === 'save') setForm(undefined)
    }
    return run(name, work, success)
  }

  const formOf = (login?: CredentialEntry) => (
    <LoginForm
      login={login}
      busy={busy}
      onSave={(typed) =>
        act(
          'save',
          () => saveLogin(typed, login?.id),
          login ? 'Credential updated' : 'Credential saved to the vault',
        )
      }
      onCancel={() => setForm(undefined)}
    />
  )

  const rowOf = (login: CredentialEntry, isLast: boolean) => (
    <LoginRow
      login={login}
      isLast={isLast}
      isBusy={!!busy}
      isConfirming={confirmingId === login.id}
      onMove={(dir) => act('move', () => post(`/api/vault/${login.id}/move`, { dir }))}
      onEdit={() => {
        setForm({ id: login.id })
        setConfirmingId(undefined)
      }}
      onConfirming={(isConfirming) => setConfirmingId(isConfirming ? login.id : undefined)}
      onRemove={() => act('remove', () => post(`/api/vault/${login.id}/remove`), 'Login removed')}
    />
  )

  return (
    <SettingsSection
      title="Vault"
      desc="Saved logins grouped by service. The top login in each group is the default. Passwords are always hidden and are never shown again; only the browser fill step reads them, on this PC."
      dropTarget="vault"
      right={
        <ActionButton
          size="sm"
          variant="soft"
          icon={Plus}
          aria-expanded={isAdding}
          disabled={!!busy}
          onClick={() => setForm(isAdding ? undefined : {})}
        >
          Add credential
        </ActionButton>
      }
    >
      <ErrorLine text={error} />
      {isAdding && <div className="card">{formOf()}</div>}
      {!groups && <Loading>Loading the vault…</Loading>}
      {groups?.length === 0 && !error && (
        <p className="empty">No logins saved yet. Click Add credential to save one.</p>
      )}
      {groups?.map(({ service, entries }) => (
        <div key={service.toLowerCase()} className="stack vaults-group">
          <h4>
            {service} <span>({countNoun(entries.length, 'login')})</span>
          </h4>
          <ul className="stack">
            {entries.map((login) => (
              <li key={login.id} className="card">
                {form?.id === login.id ? formOf(login) : rowOf(login, login === entries.at(-1))}
              </li>
            ))}
          </ul>
        </div>
      ))}
    </SettingsSection>
  )
}

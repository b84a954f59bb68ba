import { type ReactNode, useState } from 'react'
import type { McpServerConfig } from '../../../common/connectors.ts'
import { FieldWithSave } from '../settings/FieldWithSave.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { changeConnectors, connectConnector } from './actions.ts'
import { askForOwn } from './configuration.ts'
import { joinConnectorArgs, readVariables, splitConnectorArgs } from './new-connector.ts'

interface SetupFieldsProps {
  entry: McpServerConfig
  /** Headers and variables without a value. */
  missing: string[]
  /** The connector is not connected, and has no sign-in page. */
  lacksSignIn: boolean
}

/** What a connector needs from the person: keys, and the arguments of its program. */
export function SetupFields({ entry, missing, lacksSignIn }: SetupFieldsProps) {
  const { id, type, headers = {}, env = {}, args = [] } = entry
  const isLocal = type === 'stdio'
  const line = joinConnectorArgs(args)
  const keys = Object.keys(isLocal ? env : headers)
  const saved = keys.filter((name) => !missing.includes(name))
  if (!isLocal && !keys.length && lacksSignIn) keys.push('Authorization')

  async function save(patch: (entry: McpServerConfig) => Partial<McpServerConfig>): Promise<boolean> {
    const change = (one: McpServerConfig) => (one.id === id ? { ...one, ...patch(one) } : one)
    const isSaved = await changeConnectors((list) => list.map(change))
    // The field is free again while it connects.
    if (isSaved) void toastFailure(connectConnector(id))
    return isSaved
  }

  function saveKey(name: string, typed: string): Promise<boolean> {
    const key = typed.trim()
    if (isLocal) return save(({ env }) => ({ env: { ...env, [name]: key } }))
    const value = name === 'Authorization' && !key.includes(' ') ? `Bearer ${key}` : key
    return save(({ headers }) => ({ headers: { ...headers, [name]: value } }))
  }

  return (
    <>
      {keys.map((name) => (
        <SetupField
          key={name}
          label={isLocal ? name : 'API key'}
          hint={`${isLocal ? 'The program gets it as a variable' : `Sent as ${name}`}. Once saved, it is not shown again.`}
          type="password"
          badge={saved.includes(name) ? <Badge tone="ok">Saved</Badge> : <Badge>Not set</Badge>}
          onSave={(typed) => saveKey(name, typed)}
        />
      ))}
      {isLocal && (
        <SetupField
          label="Variables"
          placeholder="API_KEY=…"
          hint="Adds one, or several with blanks between them. A name with nothing behind its = takes one away."
          onSave={(typed) => save(({ env }) => ({ env: changedVariables(env, readVariables(typed)) }))}
        />
      )}
      {isLocal && (
        <SetupField
          label="Arguments"
          hint={askForOwn(line) ?? 'A saved password or key is not shown. It stays while its place is empty.'}
          saved={line}
          onSave={(typed) => save(() => ({ args: splitConnectorArgs(typed) }))}
        />
      )}
    </>
  )
}

/** A name that is left out is forgotten with its value; an empty value would stand for the saved one. */
const changedVariables = (saved: Record<string, string> = {}, typed: Record<string, string>) =>
  Object.fromEntries(Object.entries({ ...saved, ...typed }).filter(([name]) => typed[name] !== ''))

interface SetupFieldProps {
  label: string
  hint: string
  type?: 'password'
  placeholder?: string
  badge?: ReactNode
  /** The saved value, as far as it can be shown. */
  saved?: string
  onSave(typed: string): Promise<boolean>
}

function SetupField({ label, saved = '', onSave, ...field }: SetupFieldProps) {
  const [typed, setTyped] = useState<string>()
  const { busy, run } = useWork()
  const value = typed ?? saved

  async function save(): Promise<void> {
    if (await onSave(value)) setTyped(undefined)
  }

  return (
    <FieldWithSave
      label={label}
      value={value}
      onChange={setTyped}
      onSave={() => run('save', save)}
      {...field}
    >
      <ActionButton type="submit" aria-label={`Save ${label}`} disabled={!!busy || value === saved}>
        Save
      </ActionButton>
    </FieldWithSave>
  )
}

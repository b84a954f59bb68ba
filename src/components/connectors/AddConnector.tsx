import { type ChangeEvent, useState } from 'react'
import type { ConnectorType, McpServerConfig } from '../../../common/connectors.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { useWork } from '../settings/work.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, inputClass, Select } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { changeConnectors, connectConnector } from './actions.ts'
import { connectorIdFromName, splitConnectorArgs } from './new-connector.ts'

const EMPTY = { name: '', type: 'http' as ConnectorType, url: '', command: '', args: '' }
const TYPES = [
  { value: 'http', label: 'Remote URL' },
  { value: 'stdio', label: 'Local command' },
]

function entryOf({ name, type, url, command, args }: typeof EMPTY, taken: string[]): McpServerConfig {
  const way =
    type === 'http' ? { url: url.trim() } : { command: command.trim(), args: splitConnectorArgs(args) }
  return { id: connectorIdFromName(name, taken), name: name.trim(), type, ...way, enabled: true }
}

export function AddConnector() {
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const [form, setForm] = useState(EMPTY)
  const { busy, run } = useWork()
  const isRemote = form.type === 'http'
  const isComplete = form.name.trim() && (isRemote ? form.url : form.command).trim()
  const bound = (field: keyof typeof EMPTY) => ({
    className: inputClass,
    spellCheck: false,
    value: form[field],
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => setForm({ ...form, [field]: target.value }),
  })

  async function add(): Promise<void> {
    const entry = entryOf(
      form,
      useAppStore.getState().settings!.mcpServers.map(({ id }) => id),
    )
    if (!(await changeConnectors((list) => [...list, entry]))) return
    setForm(EMPTY)
    // The form is free again while it connects.
    void toastFailure(connectConnector(entry.id))
  }

  return (
    <SettingsSection
      title="Add an MCP connector"
      desc={
        isLimited
          ? 'Any remote MCP server (https address; sign-in handled automatically).'
          : 'Any MCP server: a remote URL (OAuth handled automatically) or a local command.'
      }
    >
      <form
        className="grid gap-4"
        onSubmit={(event) => {
          event.preventDefault()
          void run('add', add)
        }}
      >
        <div className="columns">
          <Field label="Name">
            <input
              aria-label="Connector name"
              placeholder={isLimited ? 'e.g. Linear' : 'e.g. Desktop Commander'}
              {...bound('name')}
            />
          </Field>
          {!isLimited && (
            <Field label="Type">
              <Select
                label="Connector type"
                options={TYPES}
                value={form.type}
                onChange={(type) => setForm({ ...form, type: type as ConnectorType })}
              />
            </Field>
          )}
        </div>
        {isRemote ? (
          <Field label="URL">
            <input aria-label="Connector URL" placeholder="https://example.com/mcp" {...bound('url')} />
          </Field>
        ) : (
          <div className="columns">
            <Field label="Command">
              <input aria-label="Connector command" placeholder="npx" {...bound('command')} />
            </Field>
            <Field label="Arguments">
              <input
                aria-label="Connector arguments"
                placeholder="-y @modelcontextprotocol/server-memory"
                {...bound('args')}
              />
            </Field>
          </div>
        )}
        <div className="actions">
          <ActionButton type="submit" variant="primary" disabled={!isComplete || !!busy}>
            Add connector
          </ActionButton>
        </div>
      </form>
    </SettingsSection>
  )
}

import { useState } from 'react'
import { type InstallResult, isWebAddress, type McpCatalogEntry } from '../../../common/connectors.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { bringIntoView } from '../widgets/in-view.ts'
import { Badge, Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { connectorAuthLabels, connectorPlaces } from './words.ts'

interface Props {
  entry: McpCatalogEntry
  isConfirming: boolean
  onConfirming(isOpen: boolean): void
}

export function CatalogCard({ entry, isConfirming, onConfirming }: Props) {
  const { id, name, description, category, auth, transport, docsUrl, toolsPreview, keyHeader } = entry
  const [key, setKey] = useState('')
  const [refusal, setRefusal] = useState<InstallResult>()
  const { busy, run } = useWork()
  const isAdded = useAppStore((state) => state.mcp.some((connector) => connector.id === id)) && !busy

  async function install(): Promise<void> {
    setRefusal(undefined)
    const result = await post<InstallResult>('/api/mcp/catalog/install', { id, key: key.trim() })
    if (!result.cfg) return setRefusal(result)
    const { probe } = result
    const outcome = probe?.ok
      ? `Connected (${probe.latencyMs} ms, ${probe.toolCount} tools).`
      : 'It is saved; check Connected for its health.'
    useAppStore.getState().toast(`Added ${name}. ${outcome}`, probe?.ok ? 'ok' : 'info')
    setKey('')
    onConfirming(false)
  }

  return (
    <article className="card connectors-card" aria-label={name}>
      <header>
        <h3>{name}</h3>
        <Badge>{category}</Badge>
        <Badge>{connectorAuthLabels[auth]}</Badge>
        <Badge>{connectorPlaces[transport]}</Badge>
        {isAdded && <Badge tone="ok">Added</Badge>}
        <div className="actions">
          {isWebAddress(docsUrl) && (
            <a
              className="button ghost sm"
              href={docsUrl}
              target="_blank"
              rel="noreferrer"
              aria-label={`Docs of ${name}`}
            >
              Docs
            </a>
          )}
          <ActionButton
            size="sm"
            variant={isConfirming || isAdded ? 'default' : 'soft'}
            aria-label={isAdded ? undefined : `Add ${name}`}
            aria-expanded={isAdded ? undefined : isConfirming}
            disabled={isAdded || !!busy}
            onClick={() => onConfirming(!isConfirming)}
          >
            {isAdded ? 'Added' : isConfirming ? 'Hide' : 'Add'}
          </ActionButton>
        </div>
      </header>
      <p>{description}</p>
      {toolsPreview.length > 0 && <p className="connectors-names">Tools: {toolsPreview.join(', ')}</p>}
      {refusal && (
        <p role="alert" className="notice" data-tone="warn">
          {refusal.missing && <strong>Missing: {refusal.missing.join(', ')}. </strong>}
          {refusal.error}
        </p>
      )}
      {isConfirming && (
        <form
          ref={bringIntoView}
          className="connectors-confirm"
          onSubmit={() => void run('install', install)}
        >
          <WhatIsAdded entry={entry} />
          {keyHeader && (
            <Field
              label="API key"
              hint="Once saved, it is not shown again. You can also give it later, under Connected."
            >
              <input type="password" dir="ltr" {...textInput(key, setKey)} autoComplete="off" />
            </Field>
          )}
          <div className="actions">
            <ActionButton
              type="submit"
              variant="primary"
              aria-label={`Confirm add ${name}`}
              disabled={!!busy}
            >
              {busy && <Spinner />}
              {busy ? 'Adding…' : `Add ${name}`}
            </ActionButton>
            <ActionButton variant="ghost" disabled={!!busy} onClick={() => onConfirming(false)}>
              Cancel
            </ActionButton>
          </div>
        </form>
      )}
    </article>
  )
}

function WhatIsAdded({
  entry: { transport, url, command, args = [], auth, riskNote },
}: Pick<Props, 'entry'>) {
  const isLocal = transport === 'stdio'
  return (
    <>
      <p>This will add exactly:</p>
      <pre className="connectors-code">{isLocal ? [command, ...args].join(' ') : url}</pre>
      <p className="text-muted">
        Auth: {connectorAuthLabels[auth]}. {riskNote}
      </p>
      {isLocal && (
        <p className="text-muted">
          Runs a local program on this PC only after you add it. Tool calls still ask for approval under
          Settings &gt; Approvals.
        </p>
      )}
    </>
  )
}

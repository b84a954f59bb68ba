import { useEffect, useState } from 'react'
import {
  LOCAL_CONTEXT,
  OLLAMA_CONTEXT,
  WANTS_KEY,
  WANTS_OTHER_KEY,
} from '../../../../common/models/local-models.ts'
import type { LocalServer } from '../../../../common/models/models.ts'
import type { Settings } from '../../../../common/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { Field } from '../../widgets/fields.tsx'
import { StatusDot } from '../../widgets/marks.tsx'
import { SecretField } from '../SecretField.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import type { SettingsChange } from '../save.ts'
import { TextSetting, TokensSetting } from '../TypedSettings.tsx'

/** Milliseconds from the last change of an address to the question whether it answers. */
const ASK_AFTER = 1000

export function LocalServers({ settings }: { settings: Settings }) {
  const hasNone = useAppStore(({ status }) => status?.local.up === false)
  return (
    <SettingsSection
      title="Local model servers"
      desc="OpenAI-compatible servers on this PC, checked in this order. Only one fits on the GPU at a time."
    >
      {hasNone && (
        <p className="notice">
          No model runs on this PC yet. Install and start Ollama or llama.cpp: their models show up here by
          themselves. For another server, such as LM Studio, enter its address below.
        </p>
      )}
      {settings.localServers.map((server) => (
        <Server key={server.id} server={server} />
      ))}
    </SettingsSection>
  )
}

function Server({ server }: { server: LocalServer }) {
  const { id, name, url, context = LOCAL_CONTEXT, start } = server
  const takesKey = useAppStore(
    ({ secrets, status }) =>
      server.key ||
      !!secrets[`serverKey:${id}`] ||
      [WANTS_KEY, WANTS_OTHER_KEY].includes(status?.local.errors?.[id] ?? ''),
  )
  const isOllama = useAppStore(({ status }) =>
    status?.local.models.some((model) => model.server === id && model.serverKind === 'ollama'),
  )
  const change =
    (patch: Partial<LocalServer>): SettingsChange =>
    ({ localServers }) => ({
      localServers: localServers.map((one) => (one.id === id ? { ...one, ...patch } : one)),
    })
  return (
    <section className="settings-local-server" aria-label={name}>
      <ServerState server={server} />
      <div className="columns">
        <Field label="URL">
          <TextSetting
            type="url"
            dir="ltr"
            aria-label={`${name} URL`}
            placeholder="http://127.0.0.1:11434/v1"
            value={url}
            change={(text) => change({ url: text.trim() })}
          />
        </Field>
        <Field
          label="Context (tokens)"
          hint={isOllama && 'Ollama makes room for so many. More take more memory.'}
        >
          <TokensSetting
            aria-label={`${name} context`}
            value={context}
            change={(tokens) => change({ context: tokens || (isOllama ? OLLAMA_CONTEXT : LOCAL_CONTEXT) })}
          />
        </Field>
      </div>
      {takesKey && (
        <SecretField
          name={`serverKey:${id}`}
          label="Key"
          hint="The Bearer key this server needs. Once saved, it is not shown again."
          onSaved={() => void useAppStore.getState().refreshModels()}
        />
      )}
      {start !== undefined && (
        <Field label="Start script">
          <TextSetting
            dir="ltr"
            aria-label={`${name} start script`}
            value={start}
            change={(text) => change({ start: text })}
          />
        </Field>
      )}
    </section>
  )
}

function ServerState({ server: { id, name, url } }: { server: LocalServer }) {
  const models = useAppStore((state) => state.status?.local.models)
  const error = useAppStore((state) => state.status?.local.errors?.[id])
  const isAsked = useAskAgain(url)
  const isRunning = !!url && !!models && !error
  const isEmpty = !models?.some((model) => model.server === id)
  const why = !url ? 'It has no address yet.' : (error ?? (isEmpty && 'It has no models for chats yet.'))
  return (
    <div role="status">
      <StatusDot tone={isAsked && isRunning ? 'ok' : 'off'} /> <strong>{name}</strong>{' '}
      <span>{!isAsked ? 'asking…' : isRunning ? 'running' : 'not running'}</span>
      <p>{models && isAsked && why}</p>
    </div>
  )
}

/** Asks which servers answer, once an address has stayed as it is for a moment. Gives whether that is known. */
function useAskAgain(url: string): boolean {
  const [asked, setAsked] = useState(url)
  useEffect(() => {
    if (url === asked) return
    const timer = setTimeout(async () => {
      const { refreshStatus, refreshModels } = useAppStore.getState()
      void refreshModels()
      await refreshStatus()
      setAsked(url)
    }, ASK_AFTER)
    return () => clearTimeout(timer)
  }, [url, asked])
  return url === asked
}

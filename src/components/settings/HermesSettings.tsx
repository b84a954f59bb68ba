import { Play, Square } from 'lucide-react'
import { useEffect, useState } from 'react'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge, Spinner, StatusDot } from '../widgets/marks.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { SettingsSection } from './SettingsSection.tsx'

/** Milliseconds. */
const READ_LOG_EVERY = 2000
const STOP_TAKES = 1500

/** The agent server of this PC: starts it, stops it, and shows what it says. */
export function HermesSettings() {
  const {
    installed = false,
    up = false,
    starting = false,
  } = useAppStore((state) => state.status?.hermes) ?? {}
  const { busy, run } = useWork()
  const isStarting = starting || !!busy
  return (
    <>
      <SettingsSection
        title="Hermes Agent"
        desc="Nous Research's agent, installed on this PC. When it's running you can pick “Hermes Agent” as a chat model; Hermes then runs its own tools and its tool steps show in the chat. It's set to use the free Crouton model."
        right={<GatewayState installed={installed} up={up} starting={isStarting} />}
      >
        <div className="actions">
          <ActionButton
            variant="primary"
            icon={busy ? undefined : Play}
            disabled={!!busy || up || !installed}
            onClick={() => run('start', startGateway)}
          >
            {busy && <Spinner />}
            {busy ? 'Starting…' : 'Start Hermes'}
          </ActionButton>
          <ActionButton
            icon={Square}
            disabled={!up && !isStarting}
            onClick={() => toastFailure(stopGateway())}
          >
            Stop
          </ActionButton>
        </div>
      </SettingsSection>
      <GatewayLog />
    </>
  )
}

async function startGateway(): Promise<void> {
  const { toast, refreshModels, refreshStatus } = useAppStore.getState()
  try {
    const { running } = await post<{ running?: true }>('/api/hermes/start')
    toast(running ? 'Hermes is running' : 'Hermes is starting', 'ok')
    void refreshModels()
  } finally {
    await refreshStatus()
  }
}

async function stopGateway(): Promise<void> {
  await post('/api/hermes/stop')
  const { refreshModels, refreshStatus } = useAppStore.getState()
  setTimeout(() => {
    void refreshStatus()
    void refreshModels()
  }, STOP_TAKES)
}

function GatewayState({ installed, up, starting }: { installed: boolean; up: boolean; starting: boolean }) {
  if (up)
    return (
      <Badge tone="ok">
        <StatusDot tone="ok" /> Running
      </Badge>
    )
  if (starting)
    return (
      <Badge tone="accent">
        <Spinner size={11} /> Starting
      </Badge>
    )
  return <Badge>{installed ? 'Stopped' : 'Not installed'}</Badge>
}

function GatewayLog() {
  const [text, setText] = useState('')
  useEffect(() => {
    const read = () =>
      api<{ log: string[] }>('/api/hermes/log').then(
        ({ log }) => setText(log.join('\n')),
        () => {},
      )
    const timer = setInterval(read, READ_LOG_EVERY)
    return () => clearInterval(timer)
  }, [])
  return (
    <SettingsSection title="Gateway log">
      <ScrollingText className="raw settings-tail">{text || 'Nothing yet.'}</ScrollingText>
    </SettingsSection>
  )
}

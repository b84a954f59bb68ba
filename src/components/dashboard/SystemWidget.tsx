import { BRAND_CONNECTOR_ID } from '../../../common/connectors.ts'
import type { AppStatus } from '../../../common/state.ts'
import { useAppStore } from '../../store/store.ts'
import { type DotTone, StatusDot } from '../widgets/marks.tsx'

type State = 'on' | 'off' | 'sign in'

const TONES: Record<State, DotTone> = { on: 'ok', off: 'off', 'sign in': 'warn' }
const OF_CONNECTOR: Record<string, State | undefined> = { connected: 'on', needs_auth: 'sign in' }

const SERVICES: { name: string; tab: string; stateIn(status: AppStatus): State }[] = [
  { name: 'Local AI', tab: 'models', stateIn: ({ local }) => (local.up ? 'on' : 'off') },
  {
    name: 'OpenRouter',
    tab: 'accounts',
    stateIn: ({ openrouter }) => (openrouter.connected ? 'on' : 'sign in'),
  },
  {
    name: 'DADUV',
    tab: 'connectors',
    stateIn: ({ mcp }) =>
      OF_CONNECTOR[mcp.find(({ id }) => id === BRAND_CONNECTOR_ID)?.status ?? ''] ?? 'off',
  },
  { name: 'Hermes', tab: 'hermes', stateIn: ({ hermes }) => (hermes.up ? 'on' : 'off') },
]

/** How this PC is doing, which members of an organisation are never shown. */
export function SystemWidget() {
  const status = useAppStore((state) => state.status)
  if (!status) return <p>Checking…</p>
  return (
    <div className="dashboard-rows">
      {SERVICES.map(({ name, tab, stateIn }) => (
        <button
          key={name}
          type="button"
          className="row"
          aria-label={`Open ${name} settings`}
          aria-description={stateIn(status)}
          onClick={() => useAppStore.getState().setUi({ settings: true, settingsTab: tab })}
        >
          <StatusDot tone={TONES[stateIn(status)]} />
          <span>
            {name}: {stateIn(status)}
          </span>
        </button>
      ))}
    </div>
  )
}

import { useEffect, useState } from 'react'
import { type AppLink, DEFAULT_APP } from '../../../common/app-links.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { textInput } from '../widgets/fields.tsx'
import { Badge, Spinner } from '../widgets/marks.tsx'
import './app-links.css'
import { countNoun } from '../../../common/text.ts'

export function LinkedAppsSection() {
  const linked = useAppStore((state) => state.linkedApps)
  useEffect(() => void useAppStore.getState().loadLinkedApps(), [])
  return (
    <SettingsSection
      title="Linked apps"
      desc={`Apps that send posts to this PC. In ${DEFAULT_APP}, open Settings and click Link a PC to get a code, then enter it here (or say it in chat). Posts are prepared in the Browser panel and only posted after you click Allow. A post that was approved in the app does not ask again.`}
    >
      {linked?.links.map((link) => (
        <LinkRow key={link.id} link={link} />
      ))}
      {linked?.links.length === 0 && <p className="text-muted">No apps linked yet.</p>}
      <LinkForm />
      {!!linked?.preparing && (
        <p className="text-muted">{countNoun(linked.preparing, 'post')} being prepared now.</p>
      )}
    </SettingsSection>
  )
}

function LinkRow({ link: { id, app, lastPollAt, lastError } }: { link: AppLink }) {
  const isBusy = useAppStore((state) => !!state.appsAction)
  const unlink = () =>
    useAppStore.getState().runAppsAction('unlink', `/api/applinks/${id}/unlink`, `Unlinked ${app}`)
  return (
    <div className="card app-links-entry">
      <header>
        <h4>{app}</h4>
        {lastError ? <Badge tone="warn">Problem</Badge> : <Badge tone="ok">Linked</Badge>}
        <ActionButton
          variant="ghost"
          size="sm"
          aria-label={`Unlink ${app}`}
          disabled={isBusy}
          onClick={unlink}
        >
          Unlink
        </ActionButton>
      </header>
      <p>
        checked {lastPollAt ? formatLocalDateTime(lastPollAt) : 'never'}
        {lastError && ` · ${lastError}`}
      </p>
    </div>
  )
}

function LinkForm() {
  const action = useAppStore((state) => state.appsAction)
  const [typed, setTyped] = useState('')
  const code = typed.trim()

  async function link(): Promise<void> {
    const { runAppsAction } = useAppStore.getState()
    if (await runAppsAction('link', '/api/applinks', `Linked ${DEFAULT_APP}`, { code })) setTyped('')
  }

  return (
    <form className="app-links-form" onSubmit={link}>
      <input
        {...textInput(typed, setTyped)}
        aria-label="Link code"
        placeholder={`Code from ${DEFAULT_APP}, e.g. ABCDE-FGHJK`}
        dir="ltr"
        autoComplete="off"
        spellCheck={false}
      />
      <ActionButton type="submit" variant="primary" disabled={!code || !!action}>
        {action === 'link' && <Spinner />}
        Link
      </ActionButton>
    </form>
  )
}

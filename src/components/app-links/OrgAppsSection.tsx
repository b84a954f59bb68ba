import { RefreshCw } from 'lucide-react'
import { useEffect } from 'react'
import { DEFAULT_APP, type OrgApp } from '../../../common/app-links.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { Badge, Spinner } from '../widgets/marks.tsx'
import './app-links.css'
import { factsLine } from '../../../common/text.ts'

const refresh = () =>
  useAppStore.getState().runAppsAction('refresh', '/api/orgapps/refresh', 'Re-read from Cloudflare')

export function OrgAppsSection() {
  const list = useAppStore((state) => state.orgApps)
  const action = useAppStore((state) => state.appsAction)
  useEffect(() => void useAppStore.getState().loadOrgApps(), [])
  return (
    <SettingsSection
      title="Org apps"
      desc={`The organization's apps the chat can edit and update: domains, data, source folder and how to deploy. Ask in chat, e.g. 'change the ${DEFAULT_APP} home page title and deploy it'.`}
      right={
        <ActionButton size="sm" disabled={!!action} onClick={refresh}>
          {action === 'refresh' ? <Spinner /> : <RefreshCw />}
          Refresh
        </ActionButton>
      }
    >
      {list?.apps.map((app) => (
        <OrgAppRow key={app.id} app={app} />
      ))}
      {list?.apps.length === 0 && (
        <p className="text-muted">No apps known yet. Refresh reads them from Cloudflare.</p>
      )}
      {list?.refreshedAt && (
        <p className="text-muted">Last read from Cloudflare {formatLocalDateTime(list.refreshedAt)}.</p>
      )}
    </SettingsSection>
  )
}

function OrgAppRow({ app: { name, org, domains, worker, d1, r2, source, deploy } }: { app: OrgApp }) {
  const places = [
    domains.join(' · ') || 'no domain',
    worker && `Worker ${worker}`,
    d1.length && `D1 ${d1.join(', ')}`,
    r2.length && `R2 ${r2.join(', ')}`,
  ]
  return (
    <div className="card app-links-entry">
      <header>
        <h4>{name}</h4>
        {org && <Badge>{org}</Badge>}
        {!source && <Badge tone="warn">source not on this PC</Badge>}
      </header>
      <p>{factsLine(...places)}</p>
      {source && (
        <p>
          <code dir="ltr">{deploy ? `${source} → ${deploy}` : source}</code>
        </p>
      )}
    </div>
  )
}

import { Play } from 'lucide-react'
import { useState } from 'react'
import { ActionButton } from '../../../widgets/buttons.tsx'
import { Loading } from '../../../widgets/Empty.tsx'
import { ErrorLine } from '../../../widgets/ErrorLine.tsx'
import { Select } from '../../../widgets/fields.tsx'
import { Spinner } from '../../../widgets/marks.tsx'
import { SettingsSection } from '../../SettingsSection.tsx'
import { type HubActions, useHubActions } from './actions.ts'
import { Catalog } from './Catalog.tsx'
import { CustomTag } from './CustomTag.tsx'
import { Installed } from './Installed.tsx'
import { useLocalModels } from './report.ts'
import './hub.css'

const USUAL_MEMORY_GB = 16
const TITLE = 'Local Models Hub'

/** Fetches models to a server of this PC, and uses, unloads and deletes those that it has. */
export function LocalModelsHub() {
  const { report, catalog, error, reload } = useLocalModels()
  const [selectedLocalServer, selectLocalServer] = useState<string>()
  const { servers = [], jobs = [], diskGb = 0, totalMemGb } = report ?? {}
  const managed = servers.filter(({ managed, down }) => managed && !down)
  const shown =
    managed.find(({ server }) => server?.id === selectedLocalServer) ??
    managed[0] ??
    servers.find(({ down }) => !down)
  const serverId = shown?.server?.id ?? ''
  const actions = useHubActions(serverId, reload)

  if (!report && !error)
    return (
      <SettingsSection title={TITLE}>
        <div className="settings-hub-loading">
          <Loading>Loading local models…</Loading>
        </div>
      </SettingsSection>
    )

  return (
    <SettingsSection
      title={TITLE}
      desc={`Disk: ${diskGb.toFixed(1)} GB · RAM: ${totalMemGb ? Math.round(totalMemGb) : '?'} GB`}
      right={
        managed.length > 1 && (
          <Select
            label="Ollama server"
            className="w-auto"
            value={serverId}
            options={managed.map(({ server }) => ({ value: server!.id, label: server!.name }))}
            onChange={selectLocalServer}
          />
        )
      }
    >
      <ErrorLine text={error} />
      {shown?.managed && (
        <>
          <Catalog
            catalog={catalog}
            jobs={jobs}
            installed={shown.installed}
            memoryGb={shown.totalMemGb ?? USUAL_MEMORY_GB}
            actions={actions}
          />
          <CustomTag actions={actions} />
        </>
      )}
      {shown && <Installed listing={shown} actions={actions} />}
      {report && !shown && <NoServer actions={actions} />}
    </SettingsSection>
  )
}

function NoServer({ actions: { busy, startService } }: { actions: HubActions }) {
  return (
    <>
      <p>No local model server is running.</p>
      <div className="actions">
        <ActionButton icon={busy ? undefined : Play} disabled={!!busy} onClick={startService}>
          {busy && <Spinner />}
          Start local AI
        </ActionButton>
      </div>
    </>
  )
}

import { useState } from 'react'
import type { InstalledModel, LocalServerListing } from '../../../../../common/models/local-models.ts'
import { ActionButton } from '../../../widgets/buttons.tsx'
import { StatusDot } from '../../../widgets/marks.tsx'
import type { HubActions } from './actions.ts'
import { Question } from './Question.tsx'

export function Installed({ listing, actions }: { listing?: LocalServerListing; actions: HubActions }) {
  return (
    <div className="mt-2 grid gap-2">
      <h4>Installed on this PC</h4>
      {listing?.installed.length ? (
        <ul className="settings-list settings-hub-list" aria-label="Installed on this PC">
          {listing.installed.map((model) => (
            <InstalledRow key={model.name} model={model} actions={actions} />
          ))}
        </ul>
      ) : (
        <p className="text-muted">Nothing installed on this server yet.</p>
      )}
      {listing && !listing.managed && (
        <p className="text-muted">
          This server is not Ollama, so its models are listed read-only. Downloads, unload and delete are only
          for Ollama (Zoziv).
        </p>
      )}
    </div>
  )
}

function InstalledRow({ model, actions }: { model: InstalledModel; actions: HubActions }) {
  const { name, sizeGb, loaded, managed } = model
  const [isAsking, setAsking] = useState(false)
  return (
    <li>
      <div className="actions">
        <strong className="flex items-center gap-2">
          <StatusDot tone={loaded ? 'ok' : 'off'} /> {name}
        </strong>
        <small>
          {sizeGb === null ? 'size unknown' : `${sizeGb.toFixed(1)} GB`}
          {loaded && ' · loaded'}
          {!managed && ' · unmanaged'}
        </small>
      </div>
      {managed && (
        <span className="actions">
          <ActionButton
            variant="soft"
            size="sm"
            aria-label={`Use now: ${name}`}
            onClick={() => actions.choose(name)}
          >
            Use now
          </ActionButton>
          {loaded && (
            <ActionButton
              size="sm"
              aria-label={`Unload ${name}`}
              disabled={!!actions.busy}
              onClick={() => actions.unload(name)}
            >
              Unload
            </ActionButton>
          )}
          <ActionButton
            variant="danger"
            size="sm"
            aria-label={`Delete ${name}`}
            disabled={!!actions.busy}
            onClick={() => setAsking(true)}
          >
            Delete
          </ActionButton>
        </span>
      )}
      {isAsking && (
        <Question
          title="Delete model"
          text={`Delete ${name}?`}
          verb="Delete"
          onYes={() => actions.remove(name)}
          onClose={() => setAsking(false)}
        />
      )}
    </li>
  )
}

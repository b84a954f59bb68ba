import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { CheckResult } from '../../../common/diagnostics.ts'
import { canOpen } from '../../slots/openable.ts'
import { settingsTabs } from '../../slots/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { styleOf } from './results.ts'

/** One line that opens to the whole message and its fix. Keyed by the check's id, it stays open across runs. */
export function CheckRow({ check }: { check: CheckResult }) {
  const [isOpen, setOpen] = useState(false)
  const { label, message, ms, fix, settingsTab } = check
  const status = styleOf(check)
  return (
    <li className="diagnostics-check">
      <button
        type="button"
        className="row"
        aria-expanded={isOpen}
        aria-label={`${status.label}: ${label}. ${message}`}
        onClick={() => setOpen(!isOpen)}
      >
        <i className="diagnostics-symbol" data-tone={status.tone}>
          {status.symbol}
        </i>
        <span>
          {label}
          <small dir="auto">{message}</small>
        </span>
        <small dir="ltr">{ms} ms</small>
        {isOpen ? <ChevronDown /> : <ChevronRight className="flip" />}
      </button>
      {isOpen && (
        <div className="diagnostics-detail">
          <p>
            <b data-tone={status.tone}>{status.label}</b> <bdi>{message}</bdi>
          </p>
          {fix && (
            <p className="text-muted">
              <bdi>Fix: {fix}</bdi>
            </p>
          )}
          {settingsTab && <OpenTab id={settingsTab} />}
        </div>
      )}
    </li>
  )
}

function OpenTab({ id }: { id: string }) {
  const web = useAppStore((state) => state.web)
  const tab = settingsTabs.find((one) => one.id === id)
  if (tab && !canOpen(tab, web)) return null
  return (
    <ActionButton size="sm" onClick={() => useAppStore.getState().setUi({ settingsTab: id })}>
      Open {tab?.label ?? id}
    </ActionButton>
  )
}

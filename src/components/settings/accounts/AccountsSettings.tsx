import { RefreshCw } from 'lucide-react'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Spinner } from '../../widgets/marks.tsx'
import { useWork } from '../work.ts'
import { CodeHost } from './CodeHost.tsx'
import { ModelRouter } from './ModelRouter.tsx'
import { WebSearch } from './WebSearch.tsx'

/** The outside accounts that the assistant works with. No key's value is ever shown. */
export function AccountsSettings() {
  const { busy, run } = useWork()
  return (
    <>
      <ModelRouter />
      <CodeHost />
      <WebSearch />
      <footer className="section">
        <div className="actions">
          <ActionButton
            variant="ghost"
            icon={busy ? undefined : RefreshCw}
            disabled={!!busy}
            onClick={() => run('refresh', useAppStore.getState().refreshStatus)}
          >
            {busy && <Spinner />}
            Refresh status
          </ActionButton>
        </div>
      </footer>
    </>
  )
}

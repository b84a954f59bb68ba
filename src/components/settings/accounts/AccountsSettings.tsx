import { RefreshCw } from 'lucide-react'
import type { AppStatus } from '../../../../common/state.ts'
import { api } from '../../../api/client.ts'
import { canOpen } from '../../../slots/openable.ts'
import { accountCards } from '../../../slots/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Entries } from '../../widgets/Entries.tsx'
import { Spinner } from '../../widgets/marks.tsx'
import { useWork } from '../../widgets/work.ts'
import { ForEverybody } from '../ForEverybody.tsx'

/** What is known of an account is otherwise minutes old. */
async function askAnew(): Promise<void> {
  const status = await api<AppStatus>('/api/status?refresh=1')
  useAppStore.setState({ status, mcp: status.mcp })
}

/** The outside accounts that the assistant works with. No key's value is ever shown. */
export function AccountsSettings() {
  const { busy, run } = useWork()
  const web = useAppStore((state) => state.web)
  return (
    <ForEverybody>
      <Entries of={accountCards.filter((card) => canOpen(card, web)).map((card) => card.view)} />
      <footer className="section">
        <div className="actions">
          <ActionButton
            variant="ghost"
            icon={busy ? undefined : RefreshCw}
            disabled={!!busy}
            onClick={() => run('refresh', askAnew)}
          >
            {busy && <Spinner />}
            Refresh status
          </ActionButton>
        </div>
      </footer>
    </ForEverybody>
  )
}

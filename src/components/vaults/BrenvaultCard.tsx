import { useEffect, useState } from 'react'
import {
  type BrenvaultImportReport,
  type BrenvaultSaveReport,
  type BrenvaultStatus,
  NOTHING_TO_COPY,
  OPEN_LATE_NAMES,
} from '../../../common/brenvault.ts'
import { errorText } from '../../../common/errors.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { AccountBadge } from '../settings/accounts/AccountState.tsx'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton, type ButtonVariant } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { isPosixPlatform } from '../widgets/platform.ts'
import { useWork } from '../widgets/work.ts'

const brenvaultKeyPath = isPosixPlatform
  ? '~/.brenvault/age-key.txt'
  : '%USERPROFILE%\\.brenvault\\age-key.txt'

type Reply = { status: BrenvaultStatus } & Partial<BrenvaultImportReport & BrenvaultSaveReport>

interface Action {
  label: string
  working: string
  variant: ButtonVariant
  /** What the toast says; it is `info` when nothing was done. */
  outcome(reply: Reply): [text: string, kind: 'ok' | 'info']
}

const keysOf = (imported: { key: string }[]) => imported.map(({ key }) => key).join(', ')

const ACTIONS = {
  init: {
    label: 'Set up Brenvault on this PC',
    working: 'Setting up…',
    variant: 'primary',
    outcome: () => ['Vault setup done', 'ok'],
  },
  import: {
    label: 'Import keys from Brenvault',
    working: 'Importing…',
    variant: 'primary',
    outcome: ({ imported }) =>
      imported?.length
        ? [`Imported from Brenvault: ${keysOf(imported)}`, 'ok']
        : ['Nothing to import', 'info'],
  },
  save: {
    label: 'Save app keys into Brenvault',
    working: 'Saving…',
    variant: 'default',
    outcome: ({ saved }) => [
      saved?.length ? `Saved to Brenvault: ${saved.join(', ')}` : 'Nothing new to save',
      'ok',
    ],
  },
  sync: {
    label: 'Sync to GitHub',
    working: 'Syncing…',
    variant: 'ghost',
    outcome: () => ['Sync to GitHub done', 'ok'],
  },
} satisfies Record<string, Action>

type ActionId = keyof typeof ACTIONS

const failuresOf = ({ skipped = [] }: Reply) =>
  skipped
    .filter(({ reason }) => !Object.values(NOTHING_TO_COPY).includes(reason))
    .map(({ key, reason }) => `${key} (${reason})`)
    .join(', ')

export function BrenvaultCard() {
  const [status, setStatus] = useState<BrenvaultStatus>()
  const [unread, setUnread] = useState('')
  const [failures, setFailures] = useState('')
  const { busy, run } = useWork()
  const read = () =>
    api<BrenvaultStatus>('/api/brenvault').then(setStatus, (error) => setUnread(errorText(error)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, and again when asked to
  useEffect(() => void read(), [])
  if (!status && !unread) return null
  if (!status)
    return (
      <SettingsSection title="Brenvault">
        <ErrorLine text={unread} />
        <div className="actions">
          <ActionButton disabled={!!busy} onClick={() => run('read', read)}>
            Try again
          </ActionButton>
        </div>
      </SettingsSection>
    )

  const { repo, installed, keyOnThisPc, recipients, names, lateNames, lastImport } = status
  const isSetUp = keyOnThisPc && recipients > 0
  const open = names.length - lateNames.length
  const offered: ActionId[] = isSetUp ? ['import', 'save', 'sync'] : installed ? ['init'] : []

  async function perform(id: ActionId): Promise<void> {
    setFailures('')
    const reply = await post<Reply>(`/api/brenvault/${id}`)
    const failed = failuresOf(reply)
    const { toast } = useAppStore.getState()
    setStatus(reply.status)
    setFailures(failed)
    if (failed && !(reply.imported ?? reply.saved)?.length) toast('No key could be copied', 'bad')
    else toast(...(ACTIONS[id] as Action).outcome(reply))
  }

  return (
    <SettingsSection
      title="Brenvault"
      desc={
        <span className="wrap-anywhere">
          Your age-encrypted vault ({repo}). Keys are stored by name; only this PC's private key can open
          them, and Brennic AI never shows the values.
        </span>
      }
      right={
        <AccountBadge
          connected={installed && isSetUp && (open > 0 || !names.length)}
          otherwise={
            !installed ? 'Not installed' : isSetUp ? 'Waits for another PC' : 'Not set up on this PC'
          }
        >
          Unlocked · {open} {open === 1 ? 'entry' : 'entries'}
        </AccountBadge>
      }
    >
      {!installed && <p>To use it, clone the vault's repository into that folder.</p>}
      {names.length > 0 && <p className="font-mono note wrap-anywhere">{names.join(' · ')}</p>}
      {isSetUp && lateNames.length > 0 && (
        <p className="text-warn">
          A PC joined after these were saved, and cannot open them yet: {lateNames.join(', ')}.{' '}
          {OPEN_LATE_NAMES}
        </p>
      )}
      {offered.length > 0 && (
        <div className="actions">
          {offered.map((id) => (
            <ActionButton
              key={id}
              variant={ACTIONS[id].variant}
              disabled={!!busy}
              onClick={() => run(id, () => perform(id))}
            >
              {busy === id && <Spinner />}
              {ACTIONS[id][busy === id ? 'working' : 'label']}
            </ActionButton>
          ))}
        </div>
      )}
      <ErrorLine text={failures && `Not copied: ${failures}`} />
      {keyOnThisPc && (
        <p className="text-warn">
          Back up the private key at {brenvaultKeyPath} (USB drive or password manager). Without it the vault
          cannot be opened.
        </p>
      )}
      {lastImport && (
        <p>
          Last import {formatLocalDateTime(lastImport.at)}: {keysOf(lastImport.imported) || 'nothing'}
        </p>
      )}
    </SettingsSection>
  )
}

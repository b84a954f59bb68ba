import { type LinkSettings, NO_WEB_APP, PAUSES, type WebLinkStatus } from '../../../common/web-link.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { AccountBadge } from '../settings/accounts/AccountState.tsx'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { SwitchRow } from '../widgets/fields.tsx'
import { Badge, Spinner } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'

const NO_KEYRING =
  'This PC has no unlocked keyring, and the link’s key is never saved unencrypted. So the link lasts only until you quit Brennic AI.'

export function WebLinkCard() {
  const link = useAppStore(({ web, settings }) => (web ? undefined : settings?.web?.link))
  const live = useAppStore((state) => state.weblink)
  const { busy, run } = useWork()
  if (!link) return null

  const isActive = link.enabled && !link.paused
  const isConnected = isActive && !!live?.linked
  const isMissing = live?.deployed === false
  const line = statusLine(link, live)
  const message = !live?.linking && !isConnected && live?.message !== line && live?.message

  return (
    <SettingsSection
      title="Brennic AI web"
      desc="Link this PC so your Brennic AI web chats can run its tools through this app: commands, files, the clipboard and screenshots. It works from any network. Each action follows this app's approval rules, and anything set to Ask me asks here first."
      right={
        isActive && !isMissing ? (
          <AccountBadge connected={isConnected} otherwise="Reconnecting">
            Linked
          </AccountBadge>
        ) : (
          <Badge>Not linked</Badge>
        )
      }
    >
      <p role="status" className="text-ink wrap-anywhere">
        {isMissing ? NO_WEB_APP : line}
      </p>
      {message && <p className="text-muted wrap-anywhere">{message}</p>}
      {live?.keyring === false && !isMissing && <p className="text-warn">{NO_KEYRING}</p>}
      <div className="actions">
        {isActive || busy === 'unlink' ? (
          <ActionButton
            variant="danger"
            disabled={!!busy}
            onClick={() => run('unlink', () => post('/api/weblink/unlink'))}
          >
            {busy === 'unlink' && <Spinner />}
            {busy === 'unlink' ? 'Unlinking' : 'Unlink this PC'}
          </ActionButton>
        ) : (
          <ActionButton
            variant="primary"
            size="lg"
            disabled={!!busy || isMissing}
            onClick={() => run('link', () => post('/api/weblink/link'))}
          >
            {busy === 'link' && <Spinner />}
            {busy === 'link' ? 'Opening the browser' : 'Link this PC'}
          </ActionButton>
        )}
      </div>
      <SwitchRow
        label="Let my web chats approve actions on this PC (each approval lasts 30 days)"
        description="On: after you click Allow all for 30 days in a web chat (on your phone, say), this PC runs what your web chats ask without asking here again. Off: this PC always asks here, under its own approval rules."
        checked={link.webApprovals !== false}
        onChange={(on) => toastFailure(post('/api/weblink/approvals', { on }))}
      />
    </SettingsSection>
  )
}

function statusLine(link: LinkSettings, live: WebLinkStatus | null): string {
  if (live?.linking) return 'Waiting for you to approve this PC in your browser. This stops after 5 minutes.'
  if (link.paused) return PAUSES[link.paused]
  if (!link.enabled) return 'Not linked'
  const person = live?.name || link.name || live?.email || link.email || 'you'
  const org = live?.orgName || link.orgName || live?.org || link.org
  return `Linked as ${person}${org ? ` (${org})` : ''} · ${live?.linked ? 'Connected' : 'Reconnecting'}`
}

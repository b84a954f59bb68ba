import type { CredentialEntry } from '../../../common/credentials.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'

interface LoginRowProps {
  login: CredentialEntry
  isLast: boolean
  isBusy: boolean
  /** The row asks whether the login is really to be removed. */
  isConfirming: boolean
  onMove(dir: 'up' | 'down'): void
  onEdit(): void
  onConfirming(isConfirming: boolean): void
  onRemove(): void
}

const LOST = 'The password cannot be read on this PC. Enter it anew with Edit.'
const LOCKED =
  'This PC has no unlocked keyring. Unlock it and start Brennic AI again, or enter the password anew with Edit.'

const DETAILS = [
  ['Username', 'username'],
  ['Website', 'url'],
  ['Sign in as', 'identity'],
  ['Notes', 'notes'],
] as const

export function LoginRow({ login, isLast, isBusy, isConfirming, ...on }: LoginRowProps) {
  const { label, isDefault } = login
  const isLocked = useAppStore((state) => state.weblink?.keyring === false)
  const button = (text: string, onClick: () => void, isOff = false) => (
    <ActionButton
      variant="ghost"
      size="sm"
      aria-label={`${text} ${label}`}
      disabled={isBusy || isOff}
      onClick={onClick}
    >
      {text}
    </ActionButton>
  )
  return (
    <div className="stack vaults-login">
      <header className="actions gap-y-1">
        <h5>{label}</h5>
        {isDefault && <Badge tone="accent">Default</Badge>}
        <div>
          {button('Move up', () => on.onMove('up'), isDefault)}
          {button('Move down', () => on.onMove('down'), isLast)}
          {button('Edit', on.onEdit)}
          {button('Remove', () => on.onConfirming(!isConfirming))}
        </div>
      </header>
      <p className="vaults-details">
        {login.isPasswordLost ? (
          <span className="text-warn">{isLocked ? LOCKED : LOST}</span>
        ) : (
          <span role="img" aria-label={`Password for ${label}`}>
            Password: ••••••••
          </span>
        )}
        {DETAILS.filter(([, key]) => login[key]).map(([name, key]) => (
          <span key={key}>
            {name}: <bdi>{login[key]}</bdi>
          </span>
        ))}
      </p>
      {isConfirming && (
        <div className="actions">
          <p role="alert">Remove the login “{label}” from the vault?</p>
          <ActionButton
            variant="danger"
            size="sm"
            aria-label={`Yes, remove ${label}`}
            disabled={isBusy}
            onClick={on.onRemove}
          >
            Yes, remove
          </ActionButton>
          <ActionButton size="sm" aria-label={`Keep ${label}`} onClick={() => on.onConfirming(false)}>
            Keep it
          </ActionButton>
        </div>
      )}
    </div>
  )
}

import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { AccountBadge } from '../settings/accounts/AccountState.tsx'
import { SecretField } from '../settings/SecretField.tsx'
import { SettingsSection } from '../settings/SettingsSection.tsx'

export function CloudflareAccount() {
  const account = useAppStore((state) => state.status?.cloudflare)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  return (
    <SettingsSection
      title="Cloudflare"
      desc={
        isLimited
          ? "Used by the cloudflare_api tool, with your organization's own API token, so it only reaches your accounts and domains."
          : 'Used by the cloudflare_api tool. Uses your wrangler login on this PC unless you save an API token.'
      }
      right={<AccountBadge connected={account?.connected}>{account?.source}</AccountBadge>}
    >
      <SecretField
        name="cloudflareToken"
        label="Cloudflare API token"
        placeholder="Cloudflare API token"
        hint="Optional. Create one in Cloudflare's dashboard under My Profile → API Tokens."
      />
    </SettingsSection>
  )
}

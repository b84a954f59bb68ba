import { post } from '../../../api/client.ts'
import { isLimitedWebUser } from '../../../store/start.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { ErrorLine } from '../../widgets/ErrorLine.tsx'
import { Spinner } from '../../widgets/marks.tsx'
import { useWork } from '../../widgets/work.ts'
import { SecretField } from '../SecretField.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { AccountBadge } from './AccountState.tsx'
import { OtherWay } from './OtherWay.tsx'

export function CodeHost() {
  const account = useAppStore((state) => state.status?.github)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const isConnected = account?.connected
  const token = <SecretField name="githubToken" label="GitHub token" placeholder="github_pat_…" />
  return (
    <SettingsSection
      title="GitHub"
      desc={
        isLimited
          ? "Used by the github_api tool, with your organization's own personal access token, so it only reaches your repositories."
          : 'Used by the github_api tool and gh. Signs in through the GitHub CLI.'
      }
      right={<AccountBadge connected={isConnected}>{account?.login}</AccountBadge>}
    >
      {/* Without a source there was nothing to try: that is no fault, only the beginning. */}
      {!isConnected && account?.source && (
        <ErrorLine text={`GitHub does not accept the ${account.source} (${account.error}).`} />
      )}
      {isConnected && account.error && (
        <ErrorLine text={`GitHub has not answered as usual. It says: ${account.error}`} />
      )}
      {isLimited ? (
        token
      ) : (
        <>
          <SignIn isAgain={!!isConnected} />
          <OtherWay title="Or use a personal access token" secret="githubToken">
            {token}
          </OtherWay>
        </>
      )}
    </SettingsSection>
  )
}

/** The one-time code comes as an event, and goes when the person has entered it. */
function SignIn({ isAgain }: { isAgain: boolean }) {
  const step = useAppStore((state) => state.ui.github)
  const { busy, run } = useWork()
  if (step?.stage === 'code') {
    return (
      <div role="status" className="notice grid gap-3" data-tone="accent">
        <p>
          Your browser opened{' '}
          <a href={step.url} target="_blank" rel="noreferrer" className="underline">
            GitHub's device sign-in page
          </a>
          . Enter this code there (it's already on your clipboard, so you can say “paste”):
        </p>
        <code className="select-all text-hero tracking-widest">{step.code}</code>
      </div>
    )
  }
  return (
    <div className="actions">
      <ActionButton disabled={!!busy} onClick={() => run('sign in', () => post('/api/auth/github'))}>
        {busy && <Spinner />}
        {isAgain ? 'Sign in again' : 'Connect GitHub'}
      </ActionButton>
    </div>
  )
}

import { RefreshCw } from 'lucide-react'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { moveAmongRows } from '../widgets/arrow-keys.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Loading } from '../widgets/Empty.tsx'
import { Field, Select } from '../widgets/fields.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import { LocalReviewForm } from './LocalReviewForm.tsx'
import { PullRequestDetail } from './PullRequestDetail.tsx'
import { type Reviewing, useReviewing } from './reviewing.ts'
import './code-host.css'
import { bringIntoView } from '../widgets/in-view.ts'

export function PullRequestPanel() {
  const work = useReviewing()
  const { repos, opened, reviewPhase, error } = work
  const watched = useAppStore((state) => state.settings?.githubWatchRepos?.join(', '))
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const isConnected = useAppStore((state) => state.status?.github?.connected)
  const options = repos.map((repo) => ({
    value: repo.full_name,
    label: repo.full_name + (repo.private ? ' (private)' : ''),
  }))
  return (
    <aside className="side code-host" aria-label="GitHub pull requests" tabIndex={-1}>
      <PanelHeader
        title="Pull requests"
        badge={reviewPhase === 'fetching' && <Spinner />}
        actions={
          <ActionButton
            size="sm"
            variant="ghost"
            icon={RefreshCw}
            aria-label="Refresh repos"
            onClick={work.refresh}
          >
            Refresh
          </ActionButton>
        }
      />
      {error && (
        <p
          // The button that failed may stand below a long diff.
          ref={bringIntoView}
          role="alert"
          className="notice"
          data-tone="bad"
        >
          {error}
        </p>
      )}
      <Field label="Repo">
        <Select
          label="Repo"
          value={work.repo}
          options={options}
          disabled={!repos.length}
          onChange={work.chooseRepo}
        />
      </Field>
      {watched && <p className="note">Watching: {watched}</p>}
      <section className="stack" onKeyDown={moveAmongRows} aria-label="Open PRs">
        <h3>Open PRs</h3>
        <PullRequestList work={work} />
      </section>
      {opened && (
        <PullRequestDetail key={opened.pr.html_url ?? opened.review?.id} opened={opened} work={work} />
      )}
      {!isLimited && <LocalReviewForm isBusy={reviewPhase === 'reviewing'} onRun={work.reviewLocally} />}
      {reviewPhase === 'idle' && !opened && !repos.length && !isConnected && (
        <p className="empty">Connect GitHub in Settings &gt; Accounts to list repos and PRs.</p>
      )}
    </aside>
  )
}

function PullRequestList({ work }: { work: Reviewing }) {
  const { prs, repos, reviewPhase, opened } = work
  const isConnected = useAppStore((state) => state.status?.github?.connected)
  if (!prs.length && reviewPhase === 'fetching') {
    return <Loading>Loading…</Loading>
  }
  if (!prs.length) {
    const advice = repos.length ? 'Pick another repo.' : !isConnected && 'Connect GitHub to list repos.'
    return <p className="text-muted">No open PRs. {advice}</p>
  }
  return (
    <div>
      {prs.map(({ number, title, head, base, draft }) => (
        <button
          key={number}
          type="button"
          className="row code-host-row"
          aria-label={`Open PR ${number}: ${title}`}
          aria-current={opened?.at?.number === number}
          title={title}
          onClick={() => work.open(number)}
        >
          <span>
            #{number} {title}
            <small>{`${head} -> ${base}${draft ? ' · draft' : ''}`}</small>
          </span>
        </button>
      ))}
    </div>
  )
}

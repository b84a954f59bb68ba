/** What the panel's buttons do, one thing at a time. */
import { type ResearchState, refreshFailure } from '../../../common/research.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { download } from '../widgets/download.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'

const NAME_LENGTH = 60
const TYPES = { md: 'text/markdown', html: 'text/html' }

export type ResearchActions = ReturnType<typeof useResearchActions>

export function useResearchActions(reloadReport: () => Promise<unknown>) {
  const { busy, run } = useWork()
  /** Reads the report anew after a failure, too: the action may have changed something before it failed. */
  const act = (key: string, success: string, work: () => Promise<unknown>) =>
    run(key, () => work().finally(reload), success)
  const reload = () => Promise.allSettled([useAppStore.getState().loadResearch(), reloadReport()])

  return {
    busy,
    start: (goal: string) =>
      act('start', 'Deep research is planning. Approve the plan to start.', () =>
        post('/api/tools/run', {
          name: 'deep_research',
          args: { name: goal.slice(0, NAME_LENGTH), goal },
        }),
      ),
    approve: ({ id, plan }: ResearchState, text: string) =>
      // Without a question of the person's, those that were planned are approved.
      act('approve', 'Plan approved', () =>
        post(`/api/research/${id}/plan`, text.trim() ? { text } : { plan }),
      ),
    cancel: ({ approvalId }: ResearchState) =>
      act('cancel', 'Cancelled', async () => {
        const deny = () => post<{ ok: boolean }>(`/api/approvals/${approvalId}`, { decision: 'deny' })
        if (!approvalId || !(await deny()).ok) throw new Error('This plan is no longer waiting for approval.')
      }),
    goOn: ({ id }: ResearchState) =>
      act('continue', 'It goes on from its last finished step.', () => post(`/api/research/${id}/continue`)),
    refresh: ({ id }: ResearchState) =>
      act(`refresh-${id}`, 'Refreshed', async () => {
        const failure = refreshFailure(await post(`/api/research/${id}/refresh`))
        if (failure) throw new Error(failure)
      }),
    expand: ({ id }: ResearchState, section: string) =>
      act('expand', 'Section expanded', () => post(`/api/research/${id}/expand`, { section })),
    remove: ({ id }: ResearchState) =>
      run(`rm-${id}`, async () => {
        await api(`/api/research/${id}`, { method: 'DELETE' })
        useAppStore.setState(({ research: { [id]: _, ...others } }) => ({ research: others }))
        useAppStore.getState().offerUndo('Report removed', () => post(`/api/research/${id}/bring-back`))
      }),
  }
}

export const exportReport = ({ id }: ResearchState, format: keyof typeof TYPES) =>
  toastFailure(
    api<string>(`/api/research/${id}/export?format=${format}`).then((text) =>
      download(`report.${format}`, text, TYPES[format]),
    ),
  )

import type { App } from '../../../common/app.ts'
import { visible } from '../../../common/owners.ts'
import type { ResearchReportDetail } from '../../../common/research.ts'
import { is } from '../../../common/shape.ts'
import { expandDeepResearch } from '../../research/expand.ts'
import { editDeepResearchPlan } from '../../research/plan.ts'
import { refreshDeepResearch } from '../../research/refresh.ts'
import { markdownToHtml } from '../../research/report-html.ts'
import {
  bringBackDeepResearch,
  listDeepResearch,
  reportOf,
  stopDeepResearch,
} from '../../research/research.ts'
import { deepResearchState, editionShown } from '../../research/run.ts'
import { rawReply } from '../reply.ts'
import type { Routes } from '../route.ts'

const PLAN_EDIT = { text: is.text, plan: is.record({ questions: is.list(is.text) }) }

export function registerDeepResearchRoutes({ open }: Routes, { research: runs }: App): void {
  const find = async (id: string, owner?: string) => visible(await runs.find(id), owner)

  open('GET', '/api/research', async ({ owner }) => ({ reports: await listDeepResearch(runs, owner) }))

  open('GET', '/api/research/:id', async ({ params, owner }): Promise<ResearchReportDetail> => {
    const run = await find(params.id, owner)
    const { report = '', dossier = [] } = editionShown(run)
    return { ...deepResearchState(run), report, dossier }
  })

  open('POST', '/api/research/:id/stop', async ({ params, owner }) => {
    await stopDeepResearch(runs, await find(params.id, owner))
    return { ok: true }
  })

  open('POST', '/api/research/:id/refresh', async ({ params, owner }) =>
    refreshDeepResearch(runs, await reportOf(runs, params.id, owner)),
  )

  open('POST', '/api/research/:id/expand', { section: is.text }, async ({ params, body, owner }) => {
    const run = await reportOf(runs, params.id, owner)
    await expandDeepResearch(runs, run, body.section)
    return deepResearchState(run)
  })

  open('POST', '/api/research/:id/plan', PLAN_EDIT, async ({ params, body, owner }) => {
    const run = await reportOf(runs, params.id, owner)
    editDeepResearchPlan(runs, run, body)
    return deepResearchState(run)
  })

  open('GET', '/api/research/:id/export', async ({ params, query, owner }) => {
    const { report = '' } = editionShown(await find(params.id, owner))
    return query.get('format') === 'html'
      ? rawReply({ raw: markdownToHtml(report), type: 'text/html; charset=utf-8' })
      : rawReply({ raw: report, type: 'text/markdown; charset=utf-8' })
  })

  open('DELETE', '/api/research/:id', async ({ params, owner }) => {
    const run = await runs.find(params.id, owner)
    if (run) await runs.remove(run)
    return { ok: !!run }
  })

  open('POST', '/api/research/:id/bring-back', async ({ params, owner }) =>
    deepResearchState(await bringBackDeepResearch(runs, params.id, owner)),
  )
}

import type { CompareRun } from '../../common/compare.ts'
import { api, post } from '../api/client.ts'
import { type GetState, onEvents, type SetState, type Slice } from './state.ts'
import { type RunsById, withReply, withRun } from './studies.ts'

interface CompareSlice {
  compares: RunsById<CompareRun>
  /** Returns when every column has ended; the run is shown from its start. */
  startCompare(request: object): Promise<void>
  /** The last compare of a chat, also from before a restart. Never fails. */
  newestCompare(chatId: string): Promise<CompareRun | null>
  /** Never fails: what was known stays. */
  refreshCompare(id: string): Promise<void>
  stopCompareColumn(id: string, index: number): Promise<void>
  /** A tie has null in place of a winner. */
  voteInCompare(id: string, winnerIndex: number | null): Promise<void>
}

const take = (run: CompareRun, set: SetState) => set(({ compares }) => ({ compares: withRun(compares, run) }))

function show(run: CompareRun, set: SetState, get: GetState): void {
  take(run, set)
  if (run.chatId) get().setComposerOptions(run.chatId, { compareId: run.id })
}

onEvents({
  'compare.created': show,
  'compare.status': take,
  'compare.done': take,
  'compare.part'({ compareId, index, text }, set, get) {
    const run = get().compares[compareId]
    if (run) take({ ...run, models: run.models.with(index, { ...run.models[index], text }) }, set)
  },
})

export const compare: Slice<CompareSlice> = (set, get) => {
  const takeReply = (run: CompareRun) => set(({ compares }) => ({ compares: withReply(compares, run) }))
  const change = (path: string, body: object) => post(`/api/compare/${path}`, body).then(takeReply)
  return {
    compares: {},

    async startCompare(body) {
      const run = await post<CompareRun>('/api/compare', body)
      // A comparison that is here already, brought by its events, may have been closed or voted on by now.
      if (!get().compares[run.id]) show(run, set, get)
    },

    async newestCompare(chatId) {
      const reply = await api<{ newest: CompareRun | null }>(`/api/compare?chatId=${chatId}`).catch(() => {})
      if (reply?.newest) takeReply(reply.newest)
      return reply?.newest ?? null
    },

    refreshCompare: (id) => api(`/api/compare/${id}`).then(takeReply, () => {}),
    stopCompareColumn: (id, index) => change(`${id}/stop`, { index }),
    voteInCompare: (id, winnerIndex) => change(`${id}/vote`, { winnerIndex, tie: winnerIndex === null }),
  }
}

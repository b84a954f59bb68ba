import type { DashboardPayload } from '../../common/dashboard.ts'
import type { DashboardLayout } from '../../common/settings.ts'
import { api } from '../api/client.ts'
import { refresher } from './joined.ts'
import { keepSame } from './lists.ts'
import { atStart, type GetState, onEvents, type Slice } from './state.ts'

interface DashboardSlice {
  dashboard: DashboardPayload | null
  dashboardLayout: DashboardLayout | null
  refreshDashboard(): Promise<void>
  /** Keeps the dashboard fresh until the returned function is called. Nothing is loaded for a screen that is not shown. */
  watchDashboard(): () => void
  /** Saves arrive in the order in which they were made. */
  saveDashboardLayout(layout: DashboardLayout): Promise<void>
}

interface Reply {
  dashboard: DashboardPayload
  layout: DashboardLayout
}

let watchers = 0
const refreshIfWatched = (_: unknown, __: unknown, get: GetState) =>
  void (watchers && get().refreshDashboard())

atStart({ reload: async (state) => watchers && state.refreshDashboard() })
onEvents({
  'dashboard.update': refreshIfWatched,
  // The core sends no `dashboard.update` after the events below, and members of an organisation never get one.
  'chat.meta': refreshIfWatched,
  'chat.deleted': refreshIfWatched,
  'chats.bulk': refreshIfWatched,
  'projects.updated': refreshIfWatched,
  'playbooks.updated': refreshIfWatched,
  settings: refreshIfWatched,
  usage: refreshIfWatched,
})

export const dashboard: Slice<DashboardSlice> = (set, get) => {
  /** Saves are counted, so that a reply from before the latest edit never brings its layout back. */
  const saves = { begun: 0, ended: 0 }
  let lastSave: Promise<unknown> = Promise.resolve()

  const take = ({ dashboard, layout }: Reply, savesIncluded: number) =>
    set((state) => ({
      dashboard: keepSame(state.dashboard, dashboard),
      ...(savesIncluded === saves.begun && { dashboardLayout: keepSame(state.dashboardLayout, layout) }),
    }))

  return {
    dashboard: null,
    dashboardLayout: null,

    refreshDashboard: refresher(async () => {
      const { ended } = saves
      take(await api<Reply>('/api/dashboard'), ended)
    }),

    watchDashboard() {
      watchers++
      void get().refreshDashboard()
      return () => void watchers--
    },

    async saveDashboardLayout(layout) {
      const turn = ++saves.begun
      const saving = lastSave.then(() => api<Reply>('/api/dashboard', { method: 'PUT', body: layout }))
      lastSave = saving.catch(() => {}).then(() => saves.ended++)
      take(await saving, turn)
    },
  }
}

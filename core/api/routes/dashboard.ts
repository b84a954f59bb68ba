import type { App } from '../../../common/app.ts'
import { getDashboardLayout, validateDashboardLayout } from '../../../common/dashboard.ts'
import { StatusError } from '../../../common/errors.ts'
import type { WebUser } from '../../../common/state.ts'
import { aggregateDashboard } from '../../dashboard/dashboard.ts'
import type { Routes } from '../route.ts'

export function registerDashboardRoutes({ open }: Routes, app: App): void {
  const { store, events } = app
  const home = (who?: WebUser) => ({
    dashboard: aggregateDashboard(app, who),
    layout: getDashboardLayout(store.settings.dashboard, who?.user),
  })

  open('GET', '/api/dashboard', ({ who }) => home(who))

  open('PUT', '/api/dashboard', ({ body, who, owner }) => {
    const checked = validateDashboardLayout(body)
    if (!checked.ok) throw new StatusError(400, checked.error)
    const { layout } = checked
    // A member's layout is also what those colleagues see who have none of their own.
    const own = owner && { layoutsByOwner: { ...store.settings.dashboard.layoutsByOwner, [owner]: layout } }
    events.emit('settings', store.saveSettings({ dashboard: { ...layout, ...own } }))
    return home(who)
  })
}

import type { LinkedApps, OrgAppList } from '../../common/app-links.ts'
import { errorText } from '../../common/errors.ts'
import { api, post } from '../api/client.ts'
import type { Slice } from './state.ts'

interface AppLinksSlice {
  /** Both lists are null until they have loaded; a load that fails leaves its list as it was. */
  linkedApps: LinkedApps | null
  orgApps: OrgAppList | null
  loadLinkedApps(): Promise<void>
  loadOrgApps(): Promise<void>
  /** What runs now in either of the two sections: they do one thing at a time. */
  appsAction: string | null
  /** Posts, tells the outcome in a toast, and gives whether it succeeded. */
  runAppsAction(name: string, path: string, success: string, body?: object): Promise<boolean>
}

export const appLinks: Slice<AppLinksSlice> = (set, get) => ({
  linkedApps: null,
  orgApps: null,
  appsAction: null,

  loadLinkedApps: () =>
    api<LinkedApps>('/api/applinks').then(
      (linkedApps) => set({ linkedApps }),
      () => {},
    ),

  loadOrgApps: () =>
    api<OrgAppList>('/api/orgapps').then(
      (orgApps) => set({ orgApps }),
      () => {},
    ),

  async runAppsAction(name, path, success, body = {}) {
    const { toast, loadLinkedApps, loadOrgApps } = get()
    set({ appsAction: name })
    try {
      await post(path, body)
      await Promise.all([loadLinkedApps(), loadOrgApps()])
      toast(success, 'ok')
      return true
    } catch (error) {
      toast(errorText(error), 'bad')
      return false
    } finally {
      set({ appsAction: null })
    }
  },
})

import { INDEX_FILE, type ShownSite } from '../../common/sites.ts'
import { api, post } from '../api/client.ts'
import { listRefresher } from './joined.ts'
import { type AppState, atStart, onEvents, type Slice } from './state.ts'

export interface SiteRequest {
  name: string
  goal: string
  template: string
  color: string
  pages: string[]
}

interface SitesSlice {
  /** The oldest first; read when the panel opens, and after each change while it is open. */
  sites: ShownSite[]
  /** Until the list has loaded, an empty one does not mean that there are no sites. */
  sitesLoaded: boolean
  selectedSiteId: string | null
  refreshSites(): Promise<void>
  selectSite(id: string | null): void
  /** Selects the new site. */
  buildSite(request: SiteRequest): Promise<ShownSite>
  updateSite(id: string, instruction: string): Promise<unknown>
  /** `content` is the whole page. */
  saveSiteText(id: string, content: string): Promise<ShownSite>
  restoreSite(id: string, version: number): Promise<unknown>
  /** Gives the repository's address. */
  publishSite(id: string): Promise<string>
  deleteSite(id: string): Promise<void>
}

/** A model may change a site beside the open panel, whose next text edit would undo that. */
async function reloadIfOpen({ ui, refreshSites }: AppState): Promise<void> {
  if (ui.right === 'sites') await refreshSites()
}

atStart({ load: reloadIfOpen })
onEvents({
  'site.updated': (_, __, get) => void reloadIfOpen(get()),
  // Members of an organisation get no events of sites, and nobody gets one of a deletion.
  'msg.done': (_, __, get) => void reloadIfOpen(get()),
})

export const sites: Slice<SitesSlice> = (set, get) => {
  /** The click that asks for a change may be the one that saves a text. The change counts on that text. */
  let textSaved: Promise<unknown> = Promise.resolve()

  async function change(path: string, body: object) {
    await textSaved
    const reply = await post(`/api/sites${path}`, body)
    await get().refreshSites()
    return reply
  }

  return {
    sites: [],
    sitesLoaded: false,
    selectedSiteId: null,

    refreshSites: listRefresher(set, 'sites', { sitesLoaded: true }),
    selectSite: (selectedSiteId) => set({ selectedSiteId }),

    async buildSite(request) {
      const site: ShownSite = await change('', request)
      set({ selectedSiteId: site.id })
      return site
    },
    updateSite: (id, instruction) => change(`/${id}/update`, { instruction }),
    saveSiteText(id, content) {
      const saved = change(`/${id}/text-edit`, { path: INDEX_FILE, content })
      textSaved = saved.catch(() => {})
      return saved
    },
    restoreSite: (id, version) => change(`/${id}/restore`, { version }),
    publishSite: async (id) => (await change(`/${id}/publish`, {})).url,
    async deleteSite(id) {
      await textSaved
      await api(`/api/sites/${id}`, { method: 'DELETE' })
      set({ selectedSiteId: null })
      await get().refreshSites()
      get().offerUndo('Site deleted', async () => {
        await change(`/${id}/bring-back`, {})
        set({ selectedSiteId: id })
      })
    },
  }
}

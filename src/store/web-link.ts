import type { WebLinkStatus } from '../../common/web-link.ts'
import { api } from '../api/client.ts'
import { refresher } from './joined.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface WebLinkSlice {
  /** How the link of this PC to the web app is; null until it is known, and for every web user. */
  weblink: WebLinkStatus | null
  refreshWebLink(): Promise<void>
}

atStart({ load: (state) => state.refreshWebLink() })
onEvents({ weblink: (weblink, set) => set({ weblink }) })

export const webLink: Slice<WebLinkSlice> = (set, get) => ({
  weblink: null,

  refreshWebLink: refresher(async () => {
    const { web, weblink: before } = get()
    if (web) return
    const weblink = await api<WebLinkStatus>('/api/weblink')
    // An event that has come meanwhile may be newer than the reply.
    if (get().weblink === before) set({ weblink })
  }),
})

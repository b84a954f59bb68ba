import { isBuiltinId, type Starter, type StarterText } from '../../common/starters.ts'
import { post } from '../api/client.ts'
import { listRefresher } from './joined.ts'
import { upsertById } from './lists.ts'
import { atStart, type Slice } from './state.ts'

interface StartersSlice {
  /** Ranked when they are loaded; a change does not move one away under the pointer. */
  starters: Starter[]
  loadStarters(): Promise<void>
  /** Counts a use. Never fails. */
  applyStarter(id: string): Promise<void>
  saveStarter(starter: Partial<StarterText>): Promise<Starter>
  updateStarter(id: string, starter: Partial<StarterText>): Promise<Starter>
  pinStarter(id: string, pinned: boolean): Promise<Starter>
  deleteStarter(id: string): Promise<void>
}

atStart({ reload: (state) => state.loadStarters() })

export const starters: Slice<StartersSlice> = (set, get) => {
  async function change(path: string, body: object): Promise<Starter> {
    const starter = await post<Starter>(`/api/starters${path}`, body)
    set(({ starters }) => ({ starters: upsertById(starters, starter) }))
    return starter
  }

  return {
    starters: [],

    loadStarters: listRefresher(set, 'starters'),

    async applyStarter(id) {
      if (!isBuiltinId(id)) await change(`/${id}/use`, {}).catch(() => {})
    },

    saveStarter: (starter) => change('', starter),
    updateStarter: (id, starter) => change(`/${id}`, starter),
    pinStarter: (id, pinned) => change(`/${id}/pin`, { pinned }),

    async deleteStarter(id) {
      await post(`/api/starters/${id}/remove`)
      set(({ starters }) => ({ starters: starters.filter((starter) => starter.id !== id) }))
      get().offerUndo('Template deleted', () => change(`/${id}/bring-back`, {}))
    },
  }
}

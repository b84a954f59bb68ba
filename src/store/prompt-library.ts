import { starterForMode } from '../../common/chats/modes.ts'
import { errorText } from '../../common/errors.ts'
import type { PromptTemplate, TemplateFields } from '../../common/prompt-library/template.ts'
import type { TemplateValues } from '../../common/prompt-library/variables.ts'
import { api, post } from '../api/client.ts'
import { joined } from './joined.ts'
import { keepSame } from './lists.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface PromptLibrarySlice {
  /** Favourites first, then the most used. */
  promptLibrary: PromptTemplate[]
  /** Why the last load failed; the list is then as it was. */
  promptLibraryError: string | null
  promptLibraryOpen: boolean
  refreshPromptLibrary(): Promise<void>
  setPromptLibraryOpen(open: boolean): void
  /** Changes the template with that id, or makes one. */
  saveTemplate(fields: Partial<TemplateFields>, id?: string): Promise<void>
  deleteTemplate(id: string): Promise<void>
  /** Counts a use, and gives the text for the message box. */
  fillTemplate(id: string, values: TemplateValues): Promise<string>
}

const PATH = '/api/prompt-library'

atStart({ load: (state) => state.refreshPromptLibrary() })
onEvents({ 'prompt-library.updated': (_, __, get) => void get().refreshPromptLibrary() })

export const promptLibrary: Slice<PromptLibrarySlice> = (set, get) => ({
  promptLibrary: [],
  promptLibraryError: null,
  promptLibraryOpen: false,

  refreshPromptLibrary: joined(async () => {
    try {
      const { templates } = await api<{ templates: PromptTemplate[] }>(PATH)
      set(({ promptLibrary }) => ({
        promptLibrary: keepSame(promptLibrary, templates),
        promptLibraryError: null,
      }))
    } catch (error) {
      set({ promptLibraryError: errorText(error) })
    }
  }),

  setPromptLibraryOpen: (promptLibraryOpen) => set({ promptLibraryOpen }),

  // Members of an organisation get no event of a change, and nobody gets one of a use.
  async saveTemplate(body, id) {
    await (id ? api(`${PATH}/${id}`, { method: 'PATCH', body }) : post(PATH, body))
    await get().refreshPromptLibrary()
  },

  async deleteTemplate(id) {
    await api(`${PATH}/${id}`, { method: 'DELETE' })
    get().offerUndo('Template deleted', () =>
      post(`${PATH}/${id}/bring-back`).then(get().refreshPromptLibrary),
    )
    await get().refreshPromptLibrary()
  },

  async fillTemplate(id, values) {
    const { rendered, template } = await post(`${PATH}/${id}/use`, { values })
    void get().refreshPromptLibrary()
    return starterForMode(template.starterMode) + rendered
  },
})

import { api } from '../../api/client.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { flipped } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import './knowledge.css'

const NONE: string[] = []

const chosenFor = ({ chatLibraries, paneChats }: AppState, chatId: string | null) =>
  (chatId && (chatLibraries[chatId] ?? paneChats[chatId]?.libraryIds)) || NONE

async function flip(chatId: string, id: string): Promise<void> {
  const state = useAppStore.getState()
  const before = chosenFor(state, chatId)
  // The core refuses a library that has been removed since it was chosen.
  const libraryIds = flipped(before, id).filter((chosen) => state.libraries.some(({ id }) => id === chosen))
  state.setChatLibraries({ [chatId]: libraryIds })
  try {
    await api(`/api/chats/${chatId}`, { method: 'PATCH', body: { libraryIds } })
  } catch (error) {
    state.setChatLibraries({ [chatId]: before })
    throw error
  }
}

/** Narrows a chat to some libraries; with none chosen it draws on all that are on. */
export function LibrariesRow() {
  const { chatId, ensureChat } = useComposer()
  const libraries = useAppStore((state) => state.libraries)
  const chosen = useAppStore((state) => chosenFor(state, chatId))
  return (
    <fieldset className="actions gap-1 note knowledge-row" aria-label="Libraries for this chat">
      <span title="With none chosen, the chat draws on all libraries that are on.">Libraries:</span>
      {libraries.map(({ id, name, enabled }) => (
        <button
          key={id}
          type="button"
          className="chip"
          aria-pressed={chosen.includes(id)}
          disabled={!enabled}
          onClick={() => toastFailure(ensureChat().then((chatId) => flip(chatId, id)))}
        >
          {name}
        </button>
      ))}
    </fieldset>
  )
}

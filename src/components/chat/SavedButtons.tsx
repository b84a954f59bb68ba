import { Bookmark, Pin } from 'lucide-react'
import type { ChatMessage } from '../../../common/chats/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

/** Bookmarks a message, and pins it in front of the chat. */
export function SavedButtons({ message, chatId }: { message: ChatMessage; chatId: string }) {
  const { id, bookmark } = message
  const { toggleBookmark, setBookmarkPinned } = useAppStore.getState()
  return (
    <>
      <IconButton
        icon={Bookmark}
        label={bookmark ? 'Remove bookmark' : 'Bookmark message'}
        active={!!bookmark}
        onClick={() => toastFailure(toggleBookmark(chatId, id))}
      />
      <IconButton
        icon={Pin}
        label={bookmark?.pinned ? 'Unpin message' : 'Pin message'}
        active={!!bookmark?.pinned}
        onClick={() => toastFailure(setBookmarkPinned(chatId, id, !bookmark?.pinned))}
      />
    </>
  )
}

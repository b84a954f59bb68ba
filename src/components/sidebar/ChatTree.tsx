import { Fragment, memo, type ReactNode, useMemo } from 'react'
import type { ChatMeta } from '../../../common/chats.ts'
import { useAppStore } from '../../store/store.ts'
import { totalTokens } from '../widgets/format.ts'
import { useMedia } from '../widgets/hooks.ts'
import { ChatRow } from './ChatRow.tsx'
import { branchRows } from './lists.ts'
import type { Selection } from './selection.ts'

export interface ChatTreeProps {
  chats: ChatMeta[]
  selection: Selection
  /** Drawn below each chat. */
  after?(chat: ChatMeta): ReactNode
}

/** Chats with their branches below them. */
export const ChatTree = memo(function ChatTree({ chats, selection, after }: ChatTreeProps) {
  const openId = useAppStore((state) => state.chatId)
  const busy = useAppStore((state) => state.busy)
  const usage = useAppStore((state) => state.usage.chats)
  const isTouch = useMedia('(pointer: coarse)')
  const rows = useMemo(() => branchRows(chats), [chats])
  return rows.map(({ chat, depth }) => {
    const { id, parentChatId } = chat
    return (
      <Fragment key={id}>
        <ChatRow
          chat={chat}
          depth={depth}
          isOpen={id === openId}
          isBusy={!!busy[id]}
          tokens={totalTokens(usage[id]?.self) + totalTokens(usage[id]?.agents)}
          parentTitle={parentChatId ? titleOf(parentChatId) : undefined}
          isSelecting={selection.isOn}
          isTicked={selection.ids.has(id)}
          onTick={selection.toggle}
          isTouch={isTouch}
        />
        {after?.(chat)}
      </Fragment>
    )
  })
})

const titleOf = (chatId: string) => useAppStore.getState().chats.find(({ id }) => id === chatId)?.title

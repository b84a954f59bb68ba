import { Fragment, memo, type ReactNode, useMemo, useState } from 'react'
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

/** Chats with their branches below them. The Tab key comes by one of them, the arrow keys reach the others. */
export const ChatTree = memo(function ChatTree({ chats, selection, after }: ChatTreeProps) {
  const openId = useAppStore((state) => state.chatId)
  const busy = useAppStore((state) => state.busy)
  const usage = useAppStore((state) => state.usage.chats)
  const isTouch = useMedia('(pointer: coarse)')
  const rows = useMemo(() => branchRows(chats), [chats])
  const [reachedId, reach] = useState<string>()
  const isListed = (id: string | null | undefined) => rows.some(({ chat }) => chat.id === id)
  const tabStop = isListed(reachedId) ? reachedId : isListed(openId) ? openId : rows[0]?.chat.id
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
          isTabStop={id === tabStop}
          onReach={reach}
        />
        {after?.(chat)}
      </Fragment>
    )
  })
})

const titleOf = (chatId: string) => useAppStore.getState().chats.find(({ id }) => id === chatId)?.title

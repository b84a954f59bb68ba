import { type CSSProperties, Fragment, memo } from 'react'
import { shallow } from 'zustand/shallow'
import type { AppState } from '../../store/state.ts'
import { totalTokens } from '../widgets/format.ts'
import { ChatRow } from './ChatRow.tsx'
import type { ChatTreeProps } from './ChatTree.tsx'
import type { TreeRow } from './lists.ts'

interface ChatRowsProps extends Pick<ChatTreeProps, 'selection' | 'after'> {
  rows: TreeRow[]
  /** The open chat and the one that the Tab key comes by, when they are among these. */
  openId: string | null
  tabStop: string | null
  busy: AppState['busy']
  usage: AppState['usage']['chats']
  isTouch: boolean
  onReach(id: string): void
}

/** Some neighbours of a long list. While they are out of sight they are not laid out. */
export const ChatRows = memo(function ChatRows(props: ChatRowsProps) {
  const { rows, openId, tabStop, busy, usage, selection, isTouch, onReach, after } = props
  return (
    <div className="sidebar-rows" style={{ '--rows': rows.length } as CSSProperties}>
      {rows.map(({ chat, depth, parentTitle }) => (
        <Fragment key={chat.id}>
          <ChatRow
            chat={chat}
            depth={depth}
            isOpen={chat.id === openId}
            isBusy={!!busy[chat.id]}
            tokens={totalTokens(usage[chat.id]?.self) + totalTokens(usage[chat.id]?.agents)}
            parentTitle={parentTitle}
            isSelecting={selection.isOn}
            isTicked={selection.ids.has(chat.id)}
            onTick={selection.toggle}
            isTouch={isTouch}
            isTabStop={chat.id === tabStop}
            onReach={onReach}
          />
          {after?.(chat)}
        </Fragment>
      ))}
    </div>
  )
}, isSame)

/** `busy` and `usage` know all chats: what has changed for others is no reason to draw these again. */
function isSame({ busy, usage, ...before }: ChatRowsProps, next: ChatRowsProps): boolean {
  const { busy: nextBusy, usage: nextUsage, ...after } = next
  const isOwnSame = ({ chat: { id } }: TreeRow) => busy[id] === nextBusy[id] && usage[id] === nextUsage[id]
  return shallow(before, after) && ((busy === nextBusy && usage === nextUsage) || next.rows.every(isOwnSame))
}

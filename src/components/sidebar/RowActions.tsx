import { Check, Columns2, Download, GitBranch, Pencil, Pin, PinOff, Trash2, X } from 'lucide-react'
import type { ChatMeta } from '../../../common/chats/chats.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { exportChat } from '../widgets/export-chat.ts'
import { Popover } from '../widgets/Popover.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { OrganizeChatMenu } from './OrganizeChatMenu.tsx'

interface RowActionsProps {
  chat: ChatMeta
  isBusy: boolean
  onRename(): void
}

const ICON = 15

/** What can be done with a chat without opening it. */
export function RowActions({ chat, isBusy, onRename }: RowActionsProps) {
  const { id, title, pinned } = chat
  const { forkChat, splitWith, organizeChat, deleteChat } = useAppStore.getState()
  return (
    <div className="sidebar-row-actions">
      <IconButton
        size={ICON}
        icon={GitBranch}
        label="Branch chat"
        disabled={isBusy}
        onClick={() => forkChat(id)}
      />
      <IconButton
        size={ICON}
        icon={pinned ? PinOff : Pin}
        label={pinned ? 'Unpin chat' : 'Pin chat'}
        onClick={() => toastFailure(organizeChat(id, { pinned: !pinned }))}
      />
      <IconButton
        size={ICON}
        icon={Columns2}
        label={`Split view with ${title}`}
        onClick={() => toastFailure(splitWith(id))}
      />
      <IconButton size={ICON} icon={Pencil} label="Rename chat" onClick={onRename} />
      <IconButton size={ICON} icon={Download} label="Export chat" onClick={() => exportChat(chat)} />
      <Popover
        button={<IconButton size={ICON} icon={Trash2} label="Delete chat" />}
        label="Delete this chat?"
      >
        {(close) => (
          <div className="sidebar-ask-delete">
            Delete?
            <IconButton
              size={ICON}
              icon={Check}
              label="Yes, delete chat"
              data-tone="bad"
              onClick={() => toastFailure(deleteChat(id))}
            />
            <IconButton size={ICON} icon={X} label="Keep chat" autoFocus onClick={close} />
          </div>
        )}
      </Popover>
      <OrganizeChatMenu chat={chat} label="Organize chat" />
    </div>
  )
}

import {
  Archive,
  ArchiveRestore,
  Download,
  Ellipsis,
  type LucideIcon,
  Pencil,
  Pin,
  PinOff,
  Tag,
  Trash2,
} from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ChatMeta } from '../../../common/chats/chats.ts'
import type { ChatPatch } from '../../store/organize.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { exportChat } from '../widgets/export-chat.ts'
import { Popover } from '../widgets/Popover.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { RenameView } from './RenameView.tsx'
import { TagsView } from './TagsView.tsx'
import './organize.css'

interface OrganizeChatMenuProps {
  /** A summary or the open chat. */
  chat: Pick<ChatMeta, 'id' | 'title' | 'pinned' | 'archived' | 'tags'>
  /** Names the button and the menu. */
  label?: string
}

/** Pins, archives, tags, renames, exports and deletes one chat. */
export function OrganizeChatMenu({ chat, label = 'Organize chat' }: OrganizeChatMenuProps) {
  return (
    <Popover
      label={label}
      button={
        <ActionButton
          size="sm"
          variant="ghost"
          icon={Ellipsis}
          className="sidebar-organize"
          aria-label={label}
          aria-haspopup="dialog"
          title={label}
        >
          <span>{label}</span>
        </ActionButton>
      }
    >
      {(close) => <Menu key={chat.id} chat={chat} close={close} />}
    </Popover>
  )
}

interface MenuProps {
  chat: OrganizeChatMenuProps['chat']
  close(): void
}

function Menu({ chat, close }: MenuProps) {
  const { id, title, pinned, archived } = chat
  const [view, setView] = useState<'main' | 'tags' | 'rename'>('main')
  const { busy, run } = useWork()
  const isBusy = !!busy
  const [tags, setTags] = useState(chat.tags)

  async function change(patch: ChatPatch): Promise<void> {
    if (await run('change', () => useAppStore.getState().organizeChat(id, patch))) close()
  }

  const back = () => setView('main')
  if (view === 'tags') {
    const save = (tags: string[]) => change({ tags })
    return <TagsView chatId={id} {...{ tags, setTags, save, back, isBusy, run }} />
  }
  if (view === 'rename') return <RenameView {...{ title, change, back, isBusy }} />

  return (
    <>
      <Item
        icon={pinned ? PinOff : Pin}
        autoFocus
        disabled={isBusy}
        onClick={() => change({ pinned: !pinned })}
      >
        {pinned ? 'Unpin chat' : 'Pin chat'}
      </Item>
      <Item
        icon={archived ? ArchiveRestore : Archive}
        disabled={isBusy}
        onClick={() => change({ archived: !archived })}
      >
        {archived ? 'Unarchive chat' : 'Archive chat'}
      </Item>
      <Item icon={Tag} onClick={() => setView('tags')}>
        Add tags
      </Item>
      <Item icon={Pencil} onClick={() => setView('rename')}>
        Rename chat
      </Item>
      <Item icon={Download} onClick={() => exportChat(chat).then(close)}>
        Export chat
      </Item>
      <DeleteItem id={id} close={close} />
    </>
  )
}

interface ItemProps {
  icon: LucideIcon
  autoFocus?: boolean
  disabled?: boolean
  onClick(): void
  children: ReactNode
}

const Item = ({ icon: Icon, children, ...rest }: ItemProps) => (
  <button type="button" className="row" {...rest}>
    <Icon />
    <span>{children}</span>
  </button>
)

function DeleteItem({ id, close }: { id: string; close(): void }) {
  const [isAsking, setAsking] = useState(false)
  if (!isAsking) {
    return (
      <Item icon={Trash2} onClick={() => setAsking(true)}>
        Delete chat
      </Item>
    )
  }
  const remove = async () => {
    if (await toastFailure(useAppStore.getState().deleteChat(id))) close()
  }
  return (
    <div className="sidebar-menu-view">
      <p>Delete this chat?</p>
      <div className="actions">
        <ActionButton size="sm" variant="danger" aria-label="Yes, delete chat" onClick={remove}>
          Yes, delete
        </ActionButton>
        <ActionButton size="sm" aria-label="Keep chat" autoFocus onClick={() => setAsking(false)}>
          Keep
        </ActionButton>
      </div>
    </div>
  )
}

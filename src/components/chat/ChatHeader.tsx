import { useUiText } from '../../i18n/language.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { OrganizeChatMenu } from '../sidebar/OrganizeChatMenu.tsx'
import { Badge } from '../widgets/marks.tsx'

/** The title of the one open chat, with its tags. */
export function ChatHeader({ chatId }: { chatId: string | null }) {
  const t = useUiText()
  const title = useShownChat(chatId, (chat) => chat.title)
  const tags = useShownChat(chatId, (chat) => chat.tags)
  const isArchived = useShownChat(chatId, (chat) => chat.archived)
  if (title === undefined) return null
  return (
    <header className="chat-header">
      <h1 title={title}>{title || t('newChat')}</h1>
      {isArchived && <Badge>Archived</Badge>}
      {tags?.map((tag) => (
        <span key={tag} className="chat-tag note">
          #{tag}
        </span>
      ))}
      <span className="actions">
        <OrganizeMenu chatId={chatId} />
      </span>
    </header>
  )
}

/** What a chat's menu works on; its messages are no concern of it. */
export function OrganizeMenu({ chatId }: { chatId: string | null }) {
  const title = useShownChat(chatId, (chat) => chat.title)
  const pinned = useShownChat(chatId, (chat) => chat.pinned)
  const archived = useShownChat(chatId, (chat) => chat.archived)
  const tags = useShownChat(chatId, (chat) => chat.tags)
  if (!chatId || title === undefined) return null
  const chat = { id: chatId, title, pinned: !!pinned, archived: !!archived, tags: tags ?? [] }
  return <OrganizeChatMenu chat={chat} label="Organize chat" />
}

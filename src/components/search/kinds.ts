import { BookOpen, Bot, FileText, Folder, type LucideIcon, MessageSquare } from 'lucide-react'
import { mimeKind } from '../../../common/files.ts'
import type { SearchResult, SearchType } from '../../../common/search.ts'
import { fileUrl } from '../../api/launch.ts'
import type { AppState } from '../../store/state.ts'

interface Kind {
  label: string
  icon: LucideIcon
  /** Shows the thing where it lives. */
  open(hit: SearchResult, state: AppState, query: string): unknown
}

export const KINDS: Record<SearchType, Kind> = {
  chat: {
    label: 'Chats',
    icon: MessageSquare,
    open: ({ chatId, messageId }, { openMessage }, query) => openMessage(chatId!, messageId!, query),
  },
  agent: {
    label: 'Agents',
    icon: Bot,
    open({ agentId, chatId }, { agents, setUi, openChat, toast }) {
      if (agents.has(agentId!)) return setUi({ right: 'agents', agentId })
      toast('That agent is too old for the agents panel.')
      if (chatId) return openChat(chatId)
    },
  },
  file: {
    label: 'Files',
    icon: FileText,
    open({ fileId, title: name, subtitle: mime }, { setUi }) {
      if (mimeKind(mime, name) === 'image') setUi({ foundImage: { id: fileId!, name } })
      else window.open(fileUrl(fileId!, name), '_blank', 'noreferrer')
    },
  },
  playbook: {
    label: 'Playbooks',
    icon: BookOpen,
    open: (_, { toast }) => toast('Playbook: follow its steps from find_playbooks'),
  },
  project: {
    label: 'Projects',
    icon: Folder,
    open({ projectId }, { setSelectedProject, setUi }) {
      setSelectedProject(projectId)
      setUi({ sidebar: true })
    },
  },
}

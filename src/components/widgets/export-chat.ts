import type { ChatMeta } from '../../../common/chats/chats.ts'
import { fileNameOf } from '../../../common/files.ts'
import { errorText } from '../../../common/text.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { download } from './download.ts'

/** Saves a chat as Markdown: in Downloads, or the way the browser saves files. Says itself how it went. */
export async function exportChat({ id, title }: Pick<ChatMeta, 'id' | 'title'>): Promise<void> {
  const { web, toast } = useAppStore.getState()
  try {
    if (web) return download(`${fileNameOf(title, 'chat')}.md`, await api<string>(`/api/chats/${id}/export`))
    const { path } = await api<{ path: string }>(`/api/chats/${id}/export-file`, { method: 'POST' })
    toast(`Saved ${path}`, 'ok')
  } catch (error) {
    toast(errorText(error), 'bad')
  }
}

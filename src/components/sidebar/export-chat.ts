import type { ChatMeta } from '../../../common/chats.ts'
import { errorText } from '../../../common/text.ts'
import { api, download } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'

const MAX_NAME = 60

/** The chat's title as a file name that every system takes. */
export function fileNameOf(title: string | undefined): string {
  const name = (title || 'chat').replace(/[^a-z0-9_ -]/gi, '').trim()
  return `${name.slice(0, MAX_NAME) || 'chat'}.md`
}

/** Saves a chat as Markdown: in Downloads, or the way the browser saves files. Says itself how it went. */
export async function exportChat({ id, title }: Pick<ChatMeta, 'id' | 'title'>): Promise<void> {
  const { web, toast } = useAppStore.getState()
  try {
    if (web) return download(fileNameOf(title), await api<string>(`/api/chats/${id}/export`))
    const { path } = await api<{ path: string }>(`/api/chats/${id}/export-file`, { method: 'POST' })
    toast(`Saved ${path}`, 'ok')
  } catch (error) {
    toast(errorText(error), 'bad')
  }
}

import type { ChatMeta } from '../../../common/chats/chats.ts'
import { errorText } from '../../../common/errors.ts'
import { fileNameOf } from '../../../common/files.ts'
import { defaultTimezone } from '../../../common/schedules/zones.ts'
import { hideSecretValues } from '../../../common/secrets.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { download } from './download.ts'

/** Saves a chat as Markdown: in Downloads, or the way the browser saves files. Says itself how it went. */
export async function exportChat({ id, title }: Pick<ChatMeta, 'id' | 'title'>): Promise<void> {
  const { web, toast } = useAppStore.getState()
  try {
    if (web) {
      const text = await api<string>(
        `/api/chats/${id}/export?timezone=${encodeURIComponent(defaultTimezone())}`,
      )
      download(`${fileNameOf(hideSecretValues(title), 'chat')}.md`, text)
      const [, hidden] = /\nHidden: (.+)\n$/.exec(text) ?? []
      if (hidden) toast(`The file leaves out ${hidden}.`, 'ok')
      return
    }
    const { path, hidden } = await post<{ path: string; hidden?: string }>(`/api/chats/${id}/export-file`)
    toast(`Saved ${path}${hidden ? `, without ${hidden}` : ''}`, 'ok')
  } catch (error) {
    toast(errorText(error), 'bad')
  }
}

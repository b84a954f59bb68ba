import { chatModes, withStarter } from '../../../common/chats/modes.ts'
import type { PaletteItem } from '../../slots/commands.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import type { AppState } from '../../store/state.ts'
import { putDraft } from '../widgets/put-draft.ts'

export function modeItems({ web }: AppState): PaletteItem[] {
  if (isLimitedWebUser(web)) return []
  return chatModes.map(({ id, name, starter }) => ({
    id: `start-mode:${id}`,
    group: 'Modes',
    title: name,
    hint: `Start your message with “${starter.trim()}”`,
    keywords: 'mode',
    run: ({ chatId, draft }) => putDraft(chatId, withStarter(draft, starter, chatModes)),
  }))
}

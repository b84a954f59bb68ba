import type { ChatMeta } from '../../../../common/chats/chats.ts'
import { plainLine } from '../../../../common/markdown.ts'
import { bindingFor } from '../../../../common/shortcuts.ts'
import { post } from '../../../api/client.ts'
import { commands, type PaletteItem, paletteLists } from '../../../slots/commands.ts'
import { canOpen } from '../../../slots/openable.ts'
import { settingsTabs } from '../../../slots/settings.ts'
import { mayPay } from '../../../store/model-reach.ts'
import { isLimitedWebUser } from '../../../store/start.ts'
import type { AppState } from '../../../store/state.ts'
import { comboLabel } from '../../widgets/key-combos.ts'

/** A chat in whose messages the server found the words. */
export type FoundChat = Pick<ChatMeta, 'id' | 'title'> & { snippet: string; words?: string }

/** The server has what was deleted for another minute. */
const OFFERED = 60_000
/** How many chats are listed; the server finds the others. */
const MAX_CHATS = 80

/** Everything that this person can run or open now; a chat that is `found` stands in place of its listed self. */
export function buildPaletteCommands(state: AppState, found: FoundChat[] = []): PaletteItem[] {
  const seen = new Set<string>()
  const listed = [commandItems, ...paletteLists].flatMap((list) => list(state))
  return [...found.map(chatItem), ...listed].filter(({ id }) => !seen.has(id) && seen.add(id))
}

function commandItems(state: AppState): PaletteItem[] {
  return Object.entries(commands).flatMap(([id, command]) => {
    if (!command || command.isOffered?.(state) === false || (command.needsChat && !state.chatId)) return []
    return { ...command, id, shortcut: shortcutOf(state, id) }
  })
}

const shortcutOf = ({ settings }: AppState, id: string) =>
  comboLabel(bindingFor(settings?.keyboardShortcuts?.bindings, id))

export function settingsItems(state: AppState): PaletteItem[] {
  const tabs = settingsTabs.filter((tab) => canOpen(tab, state.web))
  return tabs.flatMap(({ id, label, keywords, sections = [] }, index) => {
    const itemOf = (title: string, words: string, section?: string): PaletteItem => ({
      id: `open-settings:${id}${section ? `:${section}` : ''}`,
      group: 'Settings',
      title: `Open Settings: ${title}`,
      hint: `Settings tab ${label}`,
      shortcut: index || section ? '' : shortcutOf(state, 'open-settings'),
      keywords: `settings ${label} preferences ${words}`,
      run: ({ setUi }) => setUi({ settings: true, settingsTab: id, settingsSection: section }),
    })
    const within = sections.filter(({ hostOnly }) => !(hostOnly && isLimitedWebUser(state.web)))
    return [itemOf(label, keywords), ...within.map(({ title, keywords }) => itemOf(title, keywords, title))]
  })
}

/** For whoever works by key: what they have just deleted, and the newest change in the open chat. */
export function undoItems({ offer, undos, chatId, toast }: AppState): PaletteItem[] {
  const { id, changed } = undos.findLast((undo) => undo.chatId === chatId) ?? {}
  const run = () => post('/api/tools/undo', { id }).then(() => toast(`Undone: ${changed}`, 'ok'))
  const isLasting = !!offer && Date.now() - offer.at < OFFERED
  const offers = [...(isLasting ? [offer] : []), ...(changed ? [{ text: changed, run }] : [])]
  return offers.map(({ text: hint, run }, at) => {
    return { id: `undo-${at}`, group: 'Actions', title: 'Undo', hint, keywords: 'take back restore', run }
  })
}

export function modelItems(state: AppState): PaletteItem[] {
  const { models, web } = state
  const routed = mayPay(state) ? models.openrouter : models.openrouter.filter(({ free }) => free)
  const offered = [...routed, ...(isLimitedWebUser(web) ? [] : models.local)]
  return offered.map(({ provider, id, name, server, free }) => ({
    id: `switch-model:${provider}:${id}`,
    group: 'Models',
    title: `Switch model: ${name || id}`,
    hint: free ? 'Free model' : provider === 'local' ? 'This PC' : 'OpenRouter',
    keywords: `model switch ${name} ${id}`,
    run: ({ setModel }) => setModel({ provider, id, ...(server && { server }) }),
    tells: () => `Model: ${name || id}`,
  }))
}

export function chatItems({ chats }: AppState): PaletteItem[] {
  return chats.slice(0, MAX_CHATS).map((chat) => chatItem({ ...chat, snippet: chat.preview }))
}

const chatItem = ({ id, title, snippet, words = '' }: FoundChat): PaletteItem => ({
  id: `open-chat:${id}`,
  group: 'Chats',
  title: title || 'Untitled chat',
  // Of a chat that was found by its title, the snippet is that title.
  hint: snippet === title ? '' : plainLine(snippet),
  keywords: `${title} ${snippet} ${words} chat`,
  run: ({ openChat }) => openChat(id),
  tells: () => `Opened ${title || 'chat'}`,
})

/**
 * What can be done from anywhere: the command palette lists these, and the keys of the same ids run them. To
 * add some, write a record of them in a file of the feature's own, like ../palette/chat-commands.ts, and spread
 * it in here.
 *
 * A command that has keys stands in two more lists: `defaultKeyBindings` (constants.ts) and, for the person to
 * read, `shortcutReference` (../shortcuts/reference.ts).
 */
import type { AppState } from '../../../store/state.ts'
import { chatCommands } from '../palette/chat-commands.ts'
import { chatItems, modelItems, type PaletteItem, settingsItems } from '../palette/items.ts'
import { windowCommands } from '../palette/window-commands.ts'

export interface Command {
  group: 'Actions' | 'Panels'
  title: string
  /** Second line. */
  hint: string
  /** Words by which it is found beside its title. */
  keywords: string
  /** Whether its feature is there, and for this person; always when absent. */
  isOffered?(state: AppState): boolean
  /** Without an open chat the palette leaves it out. */
  needsChat?: boolean
  run(state: AppState): unknown
}

export const commands: Record<string, Command | undefined> = { ...chatCommands, ...windowCommands }

/** What else the palette lists, each entry with what it does. New groups get their rank in ../palette/rank.ts. */
export const paletteLists: ((state: AppState) => PaletteItem[])[] = [settingsItems, modelItems, chatItems]

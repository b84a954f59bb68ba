/**
 * What the bar across the top of the window holds, from start to end. To add something, write a component
 * without props and enter it here. The buttons of panels and dialogs stand together, in ../bar/Panels.tsx and
 * ../bar/Tools.tsx.
 */
import { Brand } from '../Brand.tsx'
import { ChatListButton } from '../bar/ChatListButton.tsx'
import { ChatModel } from '../bar/ChatModel.tsx'
import { OpenChat } from '../bar/OpenChat.tsx'
import { Panels } from '../bar/Panels.tsx'
import { Person } from '../bar/Person.tsx'
import { LanguageTag, SettingsButton } from '../bar/Settings.tsx'
import { PaletteButton, Tools } from '../bar/Tools.tsx'
import type { Place } from './entry.ts'

export const topBar: Place[] = [
  ChatListButton,
  Brand,
  ChatModel,
  PaletteButton,
  OpenChat,
  Tools,
  Panels,
  LanguageTag,
  SettingsButton,
  Person,
]

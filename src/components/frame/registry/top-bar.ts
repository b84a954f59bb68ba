/** What the bar across the top of the window holds, from start to end. */
import { Brand } from '../Brand.tsx'
import { ChatListButton } from '../bar/ChatListButton.tsx'
import { ChatModel } from '../bar/ChatModel.tsx'
import { OpenChat } from '../bar/OpenChat.tsx'
import { Panels } from '../bar/Panels.tsx'
import { LanguageTag, Person, SettingsButton } from '../bar/Person.tsx'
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

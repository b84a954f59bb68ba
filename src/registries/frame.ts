import { ApprovalCards } from '../components/frame/approvals/ApprovalCards.tsx'
import { Brand } from '../components/frame/Brand.tsx'
import { Buttons } from '../components/frame/bar/Buttons.tsx'
import { ChatListButton } from '../components/frame/bar/ChatListButton.tsx'
import { ChatModel } from '../components/frame/bar/ChatModel.tsx'
import { OpenChat } from '../components/frame/bar/OpenChat.tsx'
import { Person } from '../components/frame/bar/Person.tsx'
import { LanguageTag, SettingsButton } from '../components/frame/bar/Settings.tsx'
import { PaletteButton } from '../components/frame/bar/Tools.tsx'
import { chatCommands } from '../components/frame/palette/chat-commands.ts'
import { chatItems, modelItems, settingsItems, undoItems } from '../components/frame/palette/items.ts'
import { windowCommands } from '../components/frame/palette/window-commands.ts'
import { runBinding, runHelpKey } from '../components/frame/shortcuts/keys.ts'
import { SkipLinks } from '../components/frame/shortcuts/SkipLinks.tsx'
import { typeIntoBox } from '../components/frame/shortcuts/type-into-box.ts'
import { StatusBar } from '../components/frame/status/StatusBar.tsx'
import { ToastHost } from '../components/frame/Toast.tsx'
import { closeTopLayer } from '../components/widgets/layers.ts'
import { commands, paletteLists } from '../slots/commands.ts'
import { dialogs } from '../slots/dialogs.ts'
import { windowKeys } from '../slots/keys.ts'
import { early, later } from '../slots/later.ts'
import { topBar } from '../slots/top-bar.ts'
import { overlays, places } from '../slots/window.ts'

places.first = SkipLinks
places.statusBar = StatusBar

topBar.add(100, ChatListButton)
topBar.add(200, Brand)
topBar.add(300, ChatModel)
topBar.add(400, PaletteButton)
topBar.add(500, OpenChat)
topBar.add(600, Buttons)
topBar.add(800, LanguageTag)
topBar.add(900, SettingsButton)
topBar.add(1000, Person)

overlays.add(200, ApprovalCards)
overlays.add(300, ToastHost)

Object.assign(commands, chatCommands, windowCommands)
paletteLists.add(50, undoItems)
paletteLists.add(100, settingsItems)
paletteLists.add(200, modelItems)
paletteLists.add(300, chatItems)

windowKeys.add(100, closeTopLayer) // before everything that Escape does elsewhere
windowKeys.add(200, runBinding)
windowKeys.add(300, runHelpKey)
windowKeys.add(1000, typeIntoBox) // what no other key wants

dialogs.palette = {
  isOpen: (state) => state.paletteOpen,
  close: (state) => state.setPaletteOpen(false),
  view: early(() => import('../components/frame/palette/CommandPalette.tsx'), 'CommandPalette'),
}
dialogs.shortcuts = {
  isOpen: (state) => state.shortcutsOpen,
  close: (state) => state.setShortcutsOpen(false),
  view: later(() => import('../components/frame/shortcuts/ShortcutsDialog.tsx'), 'ShortcutsDialog'),
}
dialogs.help = {
  isOpen: ({ ui }) => ui.shortcuts,
  close: (state) => state.setUi({ shortcuts: false }),
  view: later(() => import('../components/frame/shortcuts/ShortcutHelpDialog.tsx'), 'ShortcutHelpDialog'),
}

import {
  PromptLibraryButton,
  PromptLibraryLink,
  SaveAsTemplate,
} from '../components/prompt-library/entries.tsx'
import { SlashTemplates } from '../components/prompt-library/SlashTemplates.tsx'
import { composerPanels, controls } from '../slots/composer.ts'
import { dialogs } from '../slots/dialogs.ts'
import { later } from '../slots/later.ts'
import { questionActions } from '../slots/messages.ts'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1400, PromptLibraryLink)
controls.add(600, PromptLibraryButton)
questionActions.add(100, SaveAsTemplate)

dialogs.promptLibrary = {
  isOpen: (state) => state.promptLibraryOpen,
  close: (state) => state.setPromptLibraryOpen(false),
  view: later(() => import('../components/prompt-library/PromptLibraryDialog.tsx'), 'PromptLibraryDialog'),
}

// Not loaded later: keys typed meanwhile would be sent as a message.
composerPanels.belowBox.add(100, { view: SlashTemplates })

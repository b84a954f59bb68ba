import {
  PromptLibraryButton,
  PromptLibraryLink,
  PromptLibraryPlace,
  SaveAsTemplate,
} from '../components/prompt-library/entries.tsx'
import { SlashTemplates } from '../components/prompt-library/SlashTemplates.tsx'
import { composerPanels, controls } from '../slots/composer.ts'
import { questionActions } from '../slots/messages.ts'
import { sidebarSections } from '../slots/sidebar.ts'
import { overlays } from '../slots/window.ts'

sidebarSections.add(1400, PromptLibraryLink)
controls.add(600, PromptLibraryButton)
questionActions.add(100, SaveAsTemplate)
overlays.add(150, PromptLibraryPlace)

// Not loaded later: keys typed meanwhile would be sent as a message.
composerPanels.belowBox.add(100, { view: SlashTemplates })

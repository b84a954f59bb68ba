import { InlineAssistantPopover } from '../components/inline/InlineAssistantPopover.tsx'
import { runInlineKey } from '../components/inline/keys.ts'
import { windowKeys } from '../slots/keys.ts'
import { later } from '../slots/later.ts'
import { personalSections } from '../slots/settings.ts'
import { overlays, pages } from '../slots/window.ts'

pages.inline = later(() => import('../components/inline/InlineCard.tsx'), 'InlinePage')

overlays.add(170, InlineAssistantPopover)
windowKeys.add(160, runInlineKey)
personalSections.add(
  800,
  later(() => import('../components/inline/InlineSettingsCard.tsx'), 'InlineSettingsCard'),
)

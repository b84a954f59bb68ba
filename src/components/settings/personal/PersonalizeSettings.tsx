import { personalSections } from '../../../slots/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { Entries } from '../../widgets/Entries.tsx'
import { ForEverybody } from '../ForEverybody.tsx'
import { Accessibility } from './Accessibility.tsx'
import { AppearanceStudioCard } from './AppearanceStudioCard.tsx'
import { CustomInstructions } from './CustomInstructions.tsx'
import { DesktopWindow } from './DesktopWindow.tsx'
import { Language } from './Language.tsx'
import { LookAndFeel } from './LookAndFeel.tsx'
import { NotificationsCard } from './NotificationsCard.tsx'
import { RememberedFacts } from './RememberedFacts.tsx'
import { VoiceConversation } from './VoiceConversation.tsx'
import './personal.css'

/** The person's own choices. Each control saves by itself. */
export function PersonalizeSettings() {
  const settings = useAppStore((state) => state.settings)
  const isWeb = useAppStore((state) => !!state.web)
  if (!settings) return null
  return (
    <>
      <ForEverybody>
        <Language settings={settings} />
        <VoiceConversation settings={settings} />
        {!isWeb && <DesktopWindow settings={settings} />}
        <NotificationsCard settings={settings} isWeb={isWeb} />
        <Entries of={personalSections} />
        <Accessibility settings={settings} />
        <LookAndFeel settings={settings} />
        <AppearanceStudioCard settings={settings} />
        <CustomInstructions settings={settings} />
      </ForEverybody>
      <RememberedFacts settings={settings} />
    </>
  )
}

import { voiceInputOf } from '../../../common/voice/settings.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { changeSettings } from '../settings/save.ts'
import { SwitchRow } from '../widgets/fields.tsx'

const SWITCHES = [
  ['cleanup', 'Clean up transcripts', 'Remove um/uh, duplicated words, fix spacing. Local only.'],
  ['sendOnRelease', 'Send on release', 'Off by default. Dictated text stays as a draft.'],
  [
    'handsFree',
    'Hands-free spoken commands',
    "Say 'new line' or 'delete that'. 'Send it' sends when the draft is not empty.",
  ],
] as const

export function VoiceInputCard() {
  const input = voiceInputOf(useAppStore((state) => state.settings?.voiceInput))
  // Members of an organisation cannot dictate.
  if (useAppStore(({ web }) => isLimitedWebUser(web))) return null
  return (
    <SettingsSection
      title="Voice input"
      desc="Press Ctrl+Shift+Space or Dictate, speak English, and press again to finish."
    >
      {SWITCHES.map(([name, label, description]) => (
        <SwitchRow
          key={name}
          label={label}
          description={description}
          checked={input[name]}
          onChange={(isOn) =>
            changeSettings(({ voiceInput }) => ({
              voiceInput: { ...voiceInputOf(voiceInput), [name]: isOn },
            }))
          }
        />
      ))}
    </SettingsSection>
  )
}

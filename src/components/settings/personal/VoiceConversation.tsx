import { useEffect, useState } from 'react'
import type { Settings } from '../../../../common/settings.ts'
import { type VoiceConversationSettings, voiceConversationOf } from '../../../../common/voice/settings.ts'
import { Field, Select, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { SliderSetting } from '../SliderSetting.tsx'
import { changeSettings, type SettingsChange } from '../save.ts'

const change =
  (patch: Partial<VoiceConversationSettings>): SettingsChange =>
  ({ voiceConversation }) => ({ voiceConversation: { ...voiceConversationOf(voiceConversation), ...patch } })

export function VoiceConversation({ settings }: { settings: Settings }) {
  const { enabled, interrupt, autoRestart, rate, voiceName } = voiceConversationOf(settings.voiceConversation)
  // A voice that was chosen on another device stays chosen.
  const voices = [...new Set([...useVoiceNames(), voiceName])].filter(Boolean)
  return (
    <SettingsSection
      title="Voice conversation"
      desc="Hands-free mode: tap Voice conversation in the message box, then talk turn after turn. It listens, sends, speaks the reply, and listens again on its own."
    >
      <SwitchRow
        label="Voice conversation on"
        description="Turn the hands-free voice conversation mode on or off."
        checked={enabled}
        onChange={(enabled) => changeSettings(change({ enabled }))}
      />
      <SwitchRow
        label="Interrupt while it is speaking"
        description="Talking over a reply stops it and starts listening to you."
        checked={interrupt}
        onChange={(interrupt) => changeSettings(change({ interrupt }))}
      />
      <SwitchRow
        label="Listen again after speaking"
        description="After a reply is spoken, listening restarts on its own with no click."
        checked={autoRestart}
        onChange={(autoRestart) => changeSettings(change({ autoRestart }))}
      />
      <div className="columns">
        <SliderSetting
          label={(rate) => `Speech rate (${rate.toFixed(2)}x)`}
          min={0.5}
          max={2}
          value={rate}
          change={(rate) => change({ rate })}
        />
        <Field label="Voice">
          <Select
            value={voiceName}
            options={[
              { value: '', label: 'System default voice' },
              ...voices.map((name) => ({ value: name, label: name })),
            ]}
            onChange={(voiceName) => changeSettings(change({ voiceName }))}
          />
        </Field>
      </div>
    </SettingsSection>
  )
}

/** The browser finds its voices only some time after it is first asked. */
function useVoiceNames(): string[] {
  const [names, setNames] = useState<string[]>([])
  useEffect(() => {
    const speech = globalThis.speechSynthesis
    if (!speech) return
    const read = () => setNames(namesOf(speech.getVoices()))
    read()
    speech.addEventListener('voiceschanged', read)
    return () => speech.removeEventListener('voiceschanged', read)
  }, [])
  return names
}

/** The person's language comes first. Some systems add a hundred variants of each voice, such as "English+Adam". */
function namesOf(voices: SpeechSynthesisVoice[]): string[] {
  const [language] = navigator.language.split('-')
  const isOwn = ({ lang }: SpeechSynthesisVoice) => Number(lang.startsWith(language))
  return voices
    .filter(({ name }) => !name.includes('+'))
    .sort((one, other) => isOwn(other) - isOwn(one))
    .map(({ name }) => name)
}

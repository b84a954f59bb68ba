import { useEffect, useState } from 'react'
import type { VoiceProfileSummary } from '../../../common/voice/dictation.ts'
import { api, post } from '../../api/client.ts'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { SwitchRow } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const PROFILE = '/api/voice-profile'
/** For how many milliseconds a second click deletes. */
const ARMED_TIME = 5000

/** The voice profile shows only at the PC itself, whose owner's voice it is. */
export const VoiceProfileCard = () => (useAppStore((state) => !!state.web) ? null : <Profile />)

function Profile() {
  const [profile, setProfile] = useState<VoiceProfileSummary>()
  const t = useUiText()
  useEffect(() => {
    api(PROFILE).then(setProfile, () => {})
  }, [])
  if (!profile) return null
  const change = (url: string, body?: object) => toastFailure(post(url, body).then(setProfile))
  return (
    <SettingsSection
      title={t('voiceProfile')}
      desc={`${profile.minutes} minutes from ${profile.clips} dictations, kept only on this PC. Narration in your voice uses them.`}
    >
      <SwitchRow
        label="Save my dictations for my voice profile"
        checked={profile.collect}
        onChange={(collect) => change(PROFILE, { collect })}
      />
      <DeleteButton onDelete={() => change(`${PROFILE}/delete`)} />
    </SettingsSection>
  )
}

function DeleteButton({ onDelete }: { onDelete(): void }) {
  const [isArmed, setArmed] = useState(false)
  useEffect(() => {
    if (!isArmed) return
    const timer = setTimeout(() => setArmed(false), ARMED_TIME)
    return () => clearTimeout(timer)
  }, [isArmed])
  return (
    <div>
      <ActionButton
        variant="danger"
        onClick={() => {
          if (isArmed) onDelete()
          setArmed(!isArmed)
        }}
      >
        {isArmed ? 'Confirm delete voice profile' : 'Delete voice profile'}
      </ActionButton>
    </div>
  )
}

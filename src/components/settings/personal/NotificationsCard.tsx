import { useState } from 'react'
import type { Settings } from '../../../../common/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

type Notifications = Settings['notifications']

const ALL_ON: Notifications = { enabled: true, finished: true, approval: true, errors: true }

const KINDS = [
  ['finished', 'Answers and agents finished'],
  ['approval', 'Needs approval'],
  ['errors', 'Errors'],
] as const

const IN_BROWSER = {
  about:
    'Browser notifications when this tab is hidden. Permission is requested only when you turn this on here.',
  when: 'Only for your own chats and agents, and only while this tab is hidden.',
}
const ON_DESKTOP = {
  about:
    'Native notifications when Brennic AI is in the tray or unfocused. If native notifications are unavailable or denied, the in-app toast and tray tooltip still work.',
  when: 'One alert when a job finishes or needs approval while you are away.',
}

const BLOCKED =
  'This browser lets the page send no notifications. Allow them in the browser’s settings for this site.'

export function NotificationsCard({ settings, isWeb }: { settings: Settings; isWeb: boolean }) {
  const chosen = { ...ALL_ON, ...settings.notifications }
  const { about, when } = isWeb ? IN_BROWSER : ON_DESKTOP
  // An organisation's setting holds for all its members, but each browser is asked on its own.
  const [isAllowed, setAllowed] = useState(() => !isWeb || globalThis.Notification?.permission === 'granted')

  const save = (patch: Partial<Notifications>) =>
    changeSettings(({ notifications }) => ({ notifications: { ...ALL_ON, ...notifications, ...patch } }))

  async function turn(enabled: boolean): Promise<void> {
    if (enabled && !isAllowed) {
      const answer = await globalThis.Notification?.requestPermission().catch(() => {})
      if (answer !== 'granted') return useAppStore.getState().toast(BLOCKED, 'bad')
      setAllowed(true)
    }
    await save({ enabled })
  }

  return (
    <SettingsSection title="Notifications" desc={about}>
      <SwitchRow
        label="Send notifications"
        description={when}
        checked={chosen.enabled && isAllowed}
        onChange={turn}
      />
      {KINDS.map(([kind, label]) => (
        <SwitchRow
          key={kind}
          label={label}
          checked={chosen[kind]}
          onChange={(isOn) => save({ [kind]: isOn })}
        />
      ))}
    </SettingsSection>
  )
}

import { Keyboard } from 'lucide-react'
import type { Settings } from '../../../../common/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Field, Select, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

type Needs = NonNullable<Settings['accessibility']>

const SYSTEM = { value: 'system', label: 'System' }
const CONTRASTS = [SYSTEM, { value: 'high', label: 'High' }]
const REDUCTIONS = [SYSTEM, { value: 'on', label: 'On' }, { value: 'off', label: 'Off' }]

const save = (patch: Needs) =>
  changeSettings(({ accessibility }) => ({ accessibility: { ...accessibility, ...patch } }))

export function Accessibility({ settings }: { settings: Settings }) {
  const { contrast = 'system', reduceMotion = 'system', announcements = true } = settings.accessibility ?? {}
  return (
    <SettingsSection
      title="Accessibility"
      desc="Keyboard and screen-reader navigator: skip links, one-key message jumps, and spoken announcements for finished replies and approvals."
    >
      <div className="columns">
        <Field label="Contrast">
          <Select
            value={contrast}
            options={CONTRASTS}
            onChange={(value) => save({ contrast: value as Needs['contrast'] })}
          />
        </Field>
        <Field label="Reduce motion">
          <Select
            value={reduceMotion}
            options={REDUCTIONS}
            onChange={(value) => save({ reduceMotion: value as Needs['reduceMotion'] })}
          />
        </Field>
      </div>
      <SwitchRow
        label="Screen-reader announcements"
        description="Announce finished replies, approvals, agent completions and ready photos. Streaming text is never read out."
        checked={announcements}
        onChange={(announcements) => save({ announcements })}
      />
      <div className="actions">
        <ActionButton icon={Keyboard} onClick={() => useAppStore.getState().setUi({ shortcuts: true })}>
          Keyboard shortcuts
        </ActionButton>
      </div>
    </SettingsSection>
  )
}

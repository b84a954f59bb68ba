import { clamp } from '../../../../common/numbers.ts'
import type { Settings } from '../../../../common/settings.ts'
import { Field, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings, type SettingsChange } from '../save.ts'
import { NumberSetting } from '../TypedSettings.tsx'

type Values = Settings['compaction']

const DEFAULTS: Values = { auto: true, threshold: 0.6, keepTurns: 20, spillThreshold: 2000 }
const LEAST_THRESHOLD = 0.1
const GREATEST_THRESHOLD = 0.95

const withValues =
  (change: Partial<Values>): SettingsChange =>
  ({ compaction }) => ({ compaction: { ...DEFAULTS, ...compaction, ...change } })

const toThreshold = (percent: number) =>
  percent ? clamp(percent / 100, LEAST_THRESHOLD, GREATEST_THRESHOLD) : DEFAULTS.threshold

export function Compaction({ settings }: { settings: Settings }) {
  const { auto, threshold, keepTurns, spillThreshold } = { ...DEFAULTS, ...settings.compaction }
  return (
    <SettingsSection
      title="Context checkpoints (auto-compact)"
      desc="When a chat or agent nears its context budget, Brennic AI writes a structured checkpoint summary of older turns and keeps only the checkpoint plus recent turns. Full history stays saved and searchable."
    >
      <SwitchRow
        label="Auto-compact long chats"
        description="Compact automatically when context passes the threshold. Off: only Compact now."
        checked={auto !== false}
        onChange={(auto) => changeSettings(withValues({ auto }))}
      />
      <div className="columns">
        <Field label="Threshold %">
          <NumberSetting
            aria-label="Compaction threshold percent"
            min={10}
            max={95}
            value={Math.round((threshold || DEFAULTS.threshold) * 100)}
            change={(percent) => withValues({ threshold: toThreshold(percent) })}
          />
        </Field>
        <Field label="Keep last turns">
          <NumberSetting
            min={2}
            max={100}
            value={keepTurns || DEFAULTS.keepTurns}
            change={(number) => withValues({ keepTurns: number || DEFAULTS.keepTurns })}
          />
        </Field>
        <Field label="Spill threshold chars">
          <NumberSetting
            aria-label="Spill threshold characters"
            min={500}
            max={100_000}
            value={spillThreshold || DEFAULTS.spillThreshold}
            change={(number) => withValues({ spillThreshold: number || DEFAULTS.spillThreshold })}
          />
        </Field>
      </div>
    </SettingsSection>
  )
}

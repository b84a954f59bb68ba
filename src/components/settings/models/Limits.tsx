import type { Settings } from '../../../../common/settings.ts'
import { Field } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { NumberSetting } from '../TypedSettings.tsx'

export function Limits({ settings }: { settings: Settings }) {
  return (
    <SettingsSection title="Limits">
      <div className="columns">
        <Field label="Max agents at once" hint="0 = no limit (every agent starts immediately)">
          <NumberSetting
            aria-label="Max agents at once, 0 means no limit"
            min={0}
            max={1000}
            value={settings.maxParallelAgents}
            change={(number) => ({ maxParallelAgents: Math.max(0, number) })}
          />
        </Field>
        <Field label="Max tool steps (chat)">
          <NumberSetting
            aria-label="Max tool steps for chat"
            min={1}
            max={1000}
            value={settings.maxSteps}
            change={(number) => ({ maxSteps: Math.max(1, number) })}
          />
        </Field>
        <Field label="Max tool steps (agent)">
          <NumberSetting
            aria-label="Max tool steps for agents"
            min={1}
            max={400}
            value={settings.agentMaxSteps}
            change={(number) => ({ agentMaxSteps: Math.max(1, number) })}
          />
        </Field>
      </div>
    </SettingsSection>
  )
}

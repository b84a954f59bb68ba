import type { ReasoningEffort } from '../../../../common/models/models.ts'
import type { Settings } from '../../../../common/settings.ts'
import { EFFORTS } from '../../models/efforts.ts'
import { ModelPicker } from '../../models/ModelPicker.tsx'
import { Field, Select } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

const OPTIONS = EFFORTS.map((effort) => ({ value: effort, label: effort }))

export function Defaults({ settings }: { settings: Settings }) {
  const { chatModel, agentModel, reasoningEffort, agentReasoningEffort } = settings
  return (
    <SettingsSection title="Defaults">
      {/* Not a `Field`: a click beside a model in the list would press the labelled button. */}
      <div className="field">
        <span>Chat model for new chats</span>
        <ModelPicker
          label="Default chat model"
          value={chatModel}
          onChange={(model) => changeSettings({ chatModel: model })}
        />
      </div>
      <div className="field">
        <span>Agent model</span>
        <ModelPicker
          label="Default agent model"
          includeHermes={false}
          value={agentModel}
          onChange={(model) => changeSettings({ agentModel: model })}
        />
        <small>Used when the assistant spawns agents without naming a model.</small>
      </div>
      <div className="columns">
        <Field label="Chat reasoning effort (OpenRouter)">
          <Select
            label="Chat reasoning effort"
            value={reasoningEffort}
            options={OPTIONS}
            onChange={(effort) => changeSettings({ reasoningEffort: effort as ReasoningEffort })}
          />
        </Field>
        <Field label="Agent reasoning effort">
          <Select
            label="Agent reasoning effort"
            value={agentReasoningEffort}
            options={OPTIONS}
            onChange={(effort) => changeSettings({ agentReasoningEffort: effort as ReasoningEffort })}
          />
        </Field>
      </div>
    </SettingsSection>
  )
}

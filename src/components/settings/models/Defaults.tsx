import { EFFORTS, type ModelRef, type ReasoningEffort } from '../../../../common/models/models.ts'
import type { Settings } from '../../../../common/settings.ts'
import { agentModelIn, hasRouterKey, newChatModel } from '../../../store/model-reach.ts'
import { useAppStore } from '../../../store/store.ts'
import { ModelPicker } from '../../models/ModelPicker.tsx'
import { Field, Select } from '../../widgets/fields.tsx'
import { modelLabel } from '../../widgets/format.ts'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

const OPTIONS = EFFORTS.map((effort) => ({ value: effort, label: effort }))

export function Defaults({ settings }: { settings: Settings }) {
  const { chatModel, agentModel, reasoningEffort, agentReasoningEffort } = settings
  const answering = useAppStore(newChatModel)
  const working = useAppStore(agentModelIn)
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
        <StandIn model={answering} of={chatModel} />
      </div>
      <div className="field">
        <span>Agent model</span>
        <ModelPicker
          label="Default agent model"
          includeHermes={false}
          value={agentModel}
          onChange={(model) => changeSettings({ agentModel: model })}
        />
        <StandIn model={working} of={agentModel} />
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

/** While the chosen model is out of reach, another one stands in for it. */
function StandIn({ model, of: chosen }: { model: ModelRef; of: ModelRef }) {
  const models = useAppStore((state) => state.models)
  const isConnected = useAppStore(hasRouterKey)
  if (model === chosen) return null
  const unrouted = isConnected ? 'OpenRouter does not offer it for free now' : 'OpenRouter is not connected'
  const reason = chosen.provider === 'local' ? 'It is not installed any more' : unrouted
  return (
    <small>
      {reason}, so {modelLabel(model, models)} answers for now.
    </small>
  )
}

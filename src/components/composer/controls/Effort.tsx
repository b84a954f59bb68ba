import { EFFORTS, type ReasoningEffort } from '../../../../common/models/models.ts'
import { answeringModel } from '../../../store/model-reach.ts'
import { useAppStore } from '../../../store/store.ts'
import { useComposer } from '../state.ts'
import { ToolSelect } from './ToolSelect.tsx'

export function Effort() {
  const { chatId, options, setOptions } = useComposer()
  const provider = useAppStore((state) => answeringModel(state, chatId)?.provider)
  const usual = useAppStore((state) => state.settings?.reasoningEffort)
  if (provider !== 'openrouter') return null
  return (
    <ToolSelect
      label="Reasoning effort"
      value={options.reasoningEffort ?? ''}
      onChange={(value) => setOptions({ reasoningEffort: (value || undefined) as ReasoningEffort })}
      options={[
        { value: '', label: `Effort: default (${usual})` },
        ...EFFORTS.map((effort) => ({ value: effort, label: `Effort: ${effort}` })),
      ]}
    />
  )
}

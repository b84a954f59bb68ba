/** What the message box has for compares. Its row of models and the panel are loaded at first use. */
import { Scale } from 'lucide-react'
import { MIN_COMPARED } from '../../../common/compare.ts'
import { DEFAULT_MODEL, isDefaultModel } from '../../../common/models/default-model.ts'
import type { ModelRef } from '../../../common/models/models.ts'
import type { WayOfSending, Wording } from '../../slots/composer.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'
import { toRef } from '../models/model-groups.ts'

function defaultCompareModels({ models: { local, openrouter }, status }: AppState): ModelRef[] {
  // Without an account the router would refuse the whole compare.
  const hasKey = status?.openrouter.connected || status?.openrouter.error
  if (!hasKey && local.length >= MIN_COMPARED) return local.slice(0, MIN_COMPARED).map(toRef)
  const free = openrouter.find((model) => model.free && !isDefaultModel(model))
  const others = [local[0], free].flatMap((model) => (model ? toRef(model) : []))
  return [DEFAULT_MODEL, ...(others.length ? others : [DEFAULT_MODEL])]
}

export function CompareButton() {
  const { options, setOptions } = useComposer()
  const toggleCompare = () =>
    setOptions({
      compare: !options.compare,
      compareModels: options.compareModels ?? defaultCompareModels(useAppStore.getState()),
    })
  return (
    <ToolButton
      icon={Scale}
      label="Compare answers"
      title="Compare: send one prompt to 2-4 models side by side"
      aria-pressed={!!options.compare}
      onClick={toggleCompare}
    />
  )
}

export const compareHint: Wording = ({ options }) =>
  options.compare &&
  'Compare is on: one prompt goes to every model below, tools off · blind hides names until you vote'

export const toEveryModel: WayOfSending = {
  takes: ({ options }) => options.compare,

  async send({ chatId, text: prompt, attachmentIds, options }, { startCompare }) {
    const { compareModels: models = [], blind = false, reasoningEffort } = options
    if (models.length < MIN_COMPARED) throw new Error(`Pick at least ${MIN_COMPARED} models to compare`)
    // In their order, the pickers above the box would tell who "Model A" is.
    await startCompare({ chatId, prompt, models, blind, shuffled: blind, attachmentIds, reasoningEffort })
  },
}

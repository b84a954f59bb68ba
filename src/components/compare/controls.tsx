/** What the message box has for compares. Its row of models and the panel are loaded at first use. */
import { Scale } from 'lucide-react'
import { MIN_COMPARED } from '../../../common/compare.ts'
import { DEFAULT_MODEL, isDefaultModel } from '../../../common/models/default-model.ts'
import { type ModelRef, toRef } from '../../../common/models/models.ts'
import type { WayOfSending, Wording } from '../../slots/composer.ts'
import { hasRouterKey, lacksDefaultModel } from '../../store/model-reach.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'

/** One model that cannot answer would have the whole compare refused. */
function defaultCompareModels(state: AppState): ModelRef[] {
  const { local, openrouter } = state.models
  const free = hasRouterKey(state) ? openrouter.filter((model) => model.free && !isDefaultModel(model)) : []
  const usual = lacksDefaultModel(state) ? [] : [DEFAULT_MODEL]
  const oneOfEach = [...usual, ...[local[0], free[0]].flatMap((model) => (model ? toRef(model) : []))]
  const spare = [...[...local.slice(1), ...free.slice(1)].map(toRef), DEFAULT_MODEL, DEFAULT_MODEL]
  return [...oneOfEach, ...spare].slice(0, Math.max(oneOfEach.length, MIN_COMPARED))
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

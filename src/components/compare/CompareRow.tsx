import { Plus, X } from 'lucide-react'
import { MAX_COMPARED, MIN_COMPARED } from '../../../common/compare.ts'
import { DEFAULT_MODEL } from '../../../common/models/default-model.ts'
import type { ModelRef } from '../../../common/models/models.ts'
import { useComposer } from '../composer/state.ts'
import { ModelPicker } from '../models/ModelPicker.tsx'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import './compare.css'

/** The row above the message box that tells to which models the next message goes. */
export function CompareRow() {
  const { options, setOptions } = useComposer()
  const { compareModels: models = [], blind = false } = options
  const choose = (compareModels: ModelRef[]) => setOptions({ compareModels })
  return (
    <fieldset className="compare-row" aria-label="Compare models">
      {models.map((model, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same model may stand twice until one is changed
        <span key={index}>
          <ModelPicker
            compact
            label={`Compare model ${index + 1}`}
            value={model}
            onChange={(chosen) => choose(models.with(index, chosen))}
          />
          {models.length > MIN_COMPARED && (
            <IconButton
              icon={X}
              size={14}
              label={`Remove compare model ${index + 1}`}
              title="Remove"
              onClick={() => choose(models.toSpliced(index, 1))}
            />
          )}
        </span>
      ))}
      {models.length < MAX_COMPARED && (
        <ActionButton
          size="sm"
          variant="ghost"
          icon={Plus}
          data-steps
          aria-label="Add a compare model"
          onClick={() => choose([...models, DEFAULT_MODEL])}
        >
          Add model
        </ActionButton>
      )}
      <label className="composer-tool">
        <input
          type="checkbox"
          checked={blind}
          onChange={(event) => setOptions({ blind: event.target.checked })}
        />
        Blind vote
      </label>
      <small>Tools are off for a fair test</small>
    </fieldset>
  )
}

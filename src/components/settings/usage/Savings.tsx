import { formatDollars } from '../../../../common/usage.ts'
import { useAppStore } from '../../../store/store.ts'
import { Select } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { busiestFirst, type ComparePrice, labelOf, savingsOf, usageComparePrices } from './figures.ts'

export function Savings({ price, onCompare }: { price: ComparePrice; onCompare(key: string): void }) {
  const models = useAppStore((state) => state.usage.models)
  const lists = useAppStore((state) => state.models)
  const { free, local, onFree, onLocal, spent } = savingsOf(busiestFirst(models), price)
  const { key, label, input, output } = price
  const names = free.map((model) => labelOf(model, lists)).join(', ') || 'none yet'
  return (
    <SettingsSection
      title={`Saved compared with ${label}`}
      desc={`What the same tokens on your free and stealth models would have cost at ${label} list prices ($${input} per million input tokens, $${output} per million output tokens). Reasoning counts as output; no caching discount.`}
      right={
        <Select
          label="Compare with"
          className="w-auto gap-3"
          value={key}
          options={usageComparePrices.map(({ key, label }) => ({ value: key, label }))}
          onChange={onCompare}
        />
      }
    >
      <div className="columns settings-amounts">
        <p>
          <strong className="text-good">{formatDollars(onFree)}</strong> saved on free and stealth OpenRouter
          models ({names})
        </p>
        {local.length > 0 && (
          <p>
            <strong>{formatDollars(onLocal)}</strong> more saved on this PC's local models
          </p>
        )}
        <p>
          <strong>{formatDollars(spent)}</strong> actually spent
        </p>
      </div>
    </SettingsSection>
  )
}

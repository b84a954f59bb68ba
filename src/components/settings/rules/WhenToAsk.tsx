import type { Settings } from '../../../../common/settings.ts'
import type { RiskName } from '../../../../common/tools.ts'
import { Select, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'
import { approvalCategories, type Category, webApprovalCategories } from './categories.ts'

type Policy = Settings['approvalPolicy']
type Choice = NonNullable<Policy[RiskName]>

const CHOICES = [
  { value: 'auto', label: 'Run' },
  { value: 'ask', label: 'Ask me' },
]

/** What still runs at once when "Run everything without asking" is switched off. */
const HARMLESS: RiskName[] = ['read', 'web', 'agents']

export function WhenToAsk({ policy, isLimited }: { policy: Policy; isLimited: boolean }) {
  const categories = isLimited ? webApprovalCategories : approvalCategories

  function runAll(isOn: boolean) {
    const choices = categories.map(({ id }) => [id, isOn || HARMLESS.includes(id) ? 'auto' : 'ask'])
    return changeSettings({ approvalPolicy: Object.fromEntries(choices) })
  }

  return (
    <SettingsSection
      title="When to ask first"
      desc={`“Ask” pauses the action and shows ${isLimited ? 'Allow all for 30 days / Deny' : 'Allow / Trust tool / Deny'} buttons (say “click Allow”).`}
    >
      {categories.map((category) => (
        <Rule key={category.id} category={category} choice={policy[category.id] ?? 'ask'} />
      ))}
      <SwitchRow
        label="Run everything without asking"
        description="Full autopilot. Only turn on if you trust what you're asking for."
        checked={categories.every(({ id }) => policy[id] === 'auto')}
        onChange={runAll}
      />
    </SettingsSection>
  )
}

function Rule({ category, choice }: { category: Category; choice: Choice }) {
  const { id, label, description } = category
  return (
    <div className="option">
      <span>
        {label}
        <small>{description}</small>
      </span>
      <Select
        className="w-[7rem] flex-none"
        label={`${label} approval`}
        value={choice}
        options={CHOICES}
        onChange={(choice) => changeSettings({ approvalPolicy: { [id]: choice as Choice } })}
      />
    </div>
  )
}

import { useEffect, useState } from 'react'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { Field, textInput } from '../../widgets/fields.tsx'
import { Badge, Meter } from '../../widgets/marks.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'
import { readDollars } from './figures.ts'
import { useUsageRange } from './range.ts'

/** Days; the whole month counts, however few the chart shows. */
const LONGEST_MONTH = 31

const WARNINGS = [
  { from: 100, tone: 'bad', text: '100% - budget reached' },
  { from: 80, tone: 'warn', text: '80% - approaching budget' },
] as const

const percentOf = (spent = 0, budget: number) => (budget ? (spent / budget) * 100 : 0)

export function Budget() {
  const stored = useAppStore((state) => state.settings?.usageBudget)
  const [costText, costField] = useAmount(stored?.monthlyCost)
  const [tokensText, tokensField] = useAmount(stored?.monthlyTokens)
  const dollars = readDollars(costText)
  const monthlyCost = dollars ?? 0
  const monthlyTokens = Math.max(0, Number(tokensText) || 0)
  const spent = useUsageRange(LONGEST_MONTH)?.monthTotals
  const used = Math.max(percentOf(spent?.cost, monthlyCost), percentOf(spent?.tokens, monthlyTokens))
  const warning = WARNINGS.find(({ from }) => used >= from)

  async function save(): Promise<void> {
    const { toast } = useAppStore.getState()
    if (dollars === undefined) return toast('Write the dollars as a number, like 10 or 0.50.', 'bad')
    if (await changeSettings({ usageBudget: { monthlyCost, monthlyTokens } })) toast('Budget saved', 'ok')
  }

  return (
    <SettingsSection
      title="Monthly budget"
      desc="Set a monthly dollar or token budget. You get a toast at 80% and 100%."
    >
      <form className="columns" id="budget" onSubmit={save}>
        <Field label="Monthly budget ($)">
          <input {...costField} inputMode="decimal" aria-label="Monthly budget dollars" />
        </Field>
        <Field label="Monthly budget (tokens)">
          <input {...tokensField} type="number" min={0} aria-label="Monthly budget tokens" />
        </Field>
      </form>
      <div className="grid gap-2">
        <Meter value={used / 100} label="Monthly budget used" tone={warning?.tone} />
        <p className="actions text-muted">
          {monthlyCost || monthlyTokens ? `${Math.round(used)}% of monthly budget used` : 'No budget set'}
          {warning && <Badge tone={warning.tone}>{warning.text}</Badge>}
        </p>
      </div>
      <div className="actions">
        <ActionButton type="submit" form="budget">
          Save budget
        </ActionButton>
      </div>
    </SettingsSection>
  )
}

/** What is typed, and the props of its field. Only another stored number replaces the typing. */
function useAmount(stored: number | undefined) {
  const storedText = stored ? String(stored) : ''
  const [text, setText] = useState(storedText)
  useEffect(() => setText(storedText), [storedText])
  return [text, textInput(text, setText)] as const
}

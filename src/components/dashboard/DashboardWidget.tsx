import { ArrowLeft, ArrowRight } from 'lucide-react'
import { dirFor } from '../../../common/languages.ts'
import type { DashboardLayout } from '../../../common/settings.ts'
import { useUiLanguage } from '../../i18n/language.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Guard } from '../widgets/Guard.tsx'
import { dashboardWidgets, type WidgetProps } from './widgets.ts'

interface FrameProps {
  id: string
  layout: DashboardLayout
  /** Given while the dashboard is edited. */
  onChange?(change: Partial<DashboardLayout>): void
}

export function DashboardWidget({ id, layout, onChange, ...props }: FrameProps & WidgetProps) {
  const { title, Body } = dashboardWidgets[id]
  return (
    <section className="card dashboard-widget" data-size={layout.sizes[id]} aria-label={title}>
      <header className="actions w-full justify-between">
        <h3>{title}</h3>
        {onChange && <Controls id={id} layout={layout} onChange={onChange} />}
      </header>
      <Guard>
        <Body {...props} />
      </Guard>
    </section>
  )
}

const LEFT = { way: 'left', icon: ArrowLeft }
const RIGHT = { way: 'right', icon: ArrowRight }

function Controls({ id, layout: { order, sizes, hidden }, onChange }: Required<FrameProps>) {
  const { title } = dashboardWidgets[id]
  const at = order.indexOf(id)
  const otherSize = sizes[id] === 2 ? 1 : 2
  const [earlier, later] = dirFor(useUiLanguage()) === 'rtl' ? [RIGHT, LEFT] : [LEFT, RIGHT]
  const moves = [
    { ...earlier, step: -1 },
    { ...later, step: 1 },
  ]
  return (
    <div className="dashboard-controls">
      {moves.map(({ way, step, icon }) => (
        <IconButton
          key={way}
          icon={icon}
          size={16}
          label={`Move ${title} ${way}`}
          title={`Move ${way}`}
          disabled={!order[at + step]}
          onClick={() => onChange({ order: order.with(at, order[at + step]).with(at + step, id) })}
        />
      ))}
      <ActionButton
        size="sm"
        variant="ghost"
        aria-label={`Resize ${title} to ${otherSize}x`}
        onClick={() => onChange({ sizes: { ...sizes, [id]: otherSize } })}
      >
        {otherSize}x
      </ActionButton>
      <ActionButton
        size="sm"
        variant="ghost"
        aria-label={`Hide ${title} widget`}
        onClick={() => onChange({ hidden: [...hidden, id] })}
      >
        Hide
      </ActionButton>
    </div>
  )
}

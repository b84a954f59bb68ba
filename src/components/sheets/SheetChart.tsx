import { useState } from 'react'
import type { SheetChart as Chart } from '../../../common/sheets.ts'
import { cutEnd } from '../../../common/text.ts'
import { Switcher } from '../widgets/fields.tsx'
import { cellText, counted } from './words.ts'

const KINDS = [
  { value: 'bar', label: 'Bar' },
  { value: 'line', label: 'Line' },
]

/** The room for the points, in a drawing of 640 by 240. */
const PLOT = { left: 44, width: 560, bottom: 200, height: 180 }
const BAR_GAP = 4
const THINNEST_BAR = 2
const MAX_LABEL = 26

export function SheetChart({ chart: { xLabel, yLabel, points } }: { chart: Chart }) {
  const [kind, setKind] = useState('bar')
  const values = points.map(({ value }) => value)
  const labels = points.map(({ label }) => cellText(label))
  // With values below zero the base line rises, and their bars hang from it.
  const [least, most] = [Math.min(0, ...values), Math.max(0, ...values)]
  const y = (value: number) => PLOT.bottom - ((value - least) / (most - least || 1)) * PLOT.height
  const barStep = PLOT.width / values.length
  const lineStep = PLOT.width / (values.length - 1 || 1)

  return (
    <>
      <div className="actions gap-1.5 sheets-bar justify-between">
        <Switcher label="Kind of chart" options={KINDS} value={kind} onChange={setKind} />
        <span className="note">
          {xLabel} → {yLabel} ({counted(points.length, 'point')})
        </span>
      </div>
      <svg className="sheets-chart" viewBox="0 0 640 240" role="img" aria-label="Chart of sheet data">
        <path d={`M40 10V${PLOT.bottom}M40 ${y(0)}H630`} />
        {kind === 'line' ? (
          <polyline points={values.map((value, i) => `${PLOT.left + i * lineStep},${y(value)}`).join(' ')} />
        ) : (
          values.map((value, i) => (
            <rect
              // biome-ignore lint/suspicious/noArrayIndexKey: two labels may be alike
              key={i}
              x={PLOT.left + i * barStep}
              y={y(Math.max(0, value))}
              width={Math.max(THINNEST_BAR, barStep - BAR_GAP)}
              height={Math.abs(y(value) - y(0))}
              rx={2}
            >
              <title>{`${labels[i]}: ${value}`}</title>
            </rect>
          ))
        )}
        <text x={PLOT.left} y={18}>
          {most}
        </text>
        {least < 0 && (
          <text x={PLOT.left} y={PLOT.bottom} dy="0.9em">
            {least}
          </text>
        )}
        <text x={40} y={220} dy="0.7em">
          {cutEnd(labels[0], MAX_LABEL)}
        </text>
        <text x={600} y={220} dy="0.7em" textAnchor="end">
          {cutEnd(labels[labels.length - 1], MAX_LABEL)}
        </text>
      </svg>
      <p className="note">
        Axis labels show the first and last categories; values are the exact aggregated numbers from the sheet
        tool.
      </p>
    </>
  )
}

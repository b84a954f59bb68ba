import { isRecord } from './records.ts'
import type { DashboardLayout } from './settings.ts'

export const DASHBOARD_VERSION = 1
export const WIDGET_IDS = ['continue', 'live', 'needs', 'projects', 'prompts', 'usage', 'system']
export const DEFAULT_ORDER = WIDGET_IDS
export const DEFAULT_SIZES: DashboardLayout['sizes'] = {
  continue: 2,
  live: 2,
  needs: 1,
  projects: 1,
  prompts: 2,
  usage: 1,
  system: 1,
}

/** How a size may be written. */
const SIZES = new Map<unknown, 1 | 2>([
  [1, 1],
  ['1', 1],
  ['1x', 1],
  ['small', 1],
  [2, 2],
  ['2', 2],
  ['2x', 2],
  ['wide', 2],
  ['full', 2],
])

export const defaultLayout = (): DashboardLayout => ({
  version: DASHBOARD_VERSION,
  order: [...DEFAULT_ORDER],
  sizes: { ...DEFAULT_SIZES },
  hidden: [],
})

type Checked = { ok: true; layout: DashboardLayout } | { ok: false; error: string }

/** Checks a layout, which may also come inside a field `layout`. */
export function validateDashboardLayout(body: unknown): Checked {
  const fail = (error: string): Checked => ({ ok: false, error })
  const given = isRecord(body) && isRecord(body.layout) ? body.layout : body
  if (!isRecord(given)) return fail('dashboard layout must be an object')
  const order = given.order ?? given.layout ?? []
  const hidden = given.hidden ?? []
  const sizes = given.sizes ?? {}
  if (!Array.isArray(order)) return fail('order must be an array of widget ids')
  if (!Array.isArray(hidden)) return fail('hidden must be an array of widget ids')
  if (!isRecord(sizes)) return fail('sizes must be an object')

  const layout = defaultLayout()
  for (const id of [...order, ...hidden])
    if (!WIDGET_IDS.includes(id)) return fail(`unknown widget id: ${id}`)
  layout.order = [...new Set([...order, ...DEFAULT_ORDER])]
  layout.hidden = [...new Set(hidden)]
  for (const id in sizes) {
    if (!WIDGET_IDS.includes(id)) return fail(`unknown widget id: ${id}`)
    const size = SIZES.get(sizes[id])
    if (!size) return fail(`bad size for widget ${id}: must be 1 or 2 (1x/2x)`)
    layout.sizes[id] = size
  }
  return { ok: true, layout }
}

/** A person's own layout, else the common one; what is no valid layout reads as the default. */
export function getDashboardLayout(stored: unknown, owner?: string | null): DashboardLayout {
  const byOwner = isRecord(stored) && isRecord(stored.layoutsByOwner) ? stored.layoutsByOwner : {}
  const own = owner && Object.hasOwn(byOwner, owner) ? byOwner[owner] : null
  const checked = validateDashboardLayout(own ?? stored)
  return checked.ok ? checked.layout : defaultLayout()
}

import { readWrittenJson } from '../json.ts'
import { isRecord, recordOf } from '../records.ts'
import { markOf, type Spec, withoutLayers } from './chart-spec.ts'
import type { Validation } from './diagram-text.ts'

const MAX_POINTS = 200
const MAX_VEGA_CHARS = 100_000
const MAX_TRANSFORM_CHARS = 4000

const DISALLOWED_KEYS = ['href', 'link', 'url', 'javascript', 'onClick', 'onclick', 'html', 'tooltipHtml']
const MARKS = ['bar', 'line', 'point', 'area', 'rect', 'circle', 'square', 'tick', 'text']

/** Whether a `vegalite` fence, as text or parsed, is small and safe enough to draw. */
export function validateVegaLite(input: unknown): Validation {
  const refuse = (error: string) => ({ ok: false, errors: [error] })
  let errors: string[] = []
  let written = input
  if (typeof input === 'string') {
    if (input.length > MAX_VEGA_CHARS)
      errors.push(`chart spec is too large (${input.length} characters, max ${MAX_VEGA_CHARS})`)
    try {
      written = readWrittenJson(input)
    } catch {
      return refuse('chart spec is not valid JSON')
    }
  }
  if (!isRecord(written)) return refuse('chart spec must be a JSON object')
  errors = errors.concat(walkKeys(written))

  const spec = withoutLayers(written)
  const { values } = recordOf(spec.data)
  const points = Array.isArray(values) ? values.length : 0
  if (!Array.isArray(values)) errors.push('chart spec needs data.values as an array of points')
  if (points > MAX_POINTS) errors.push(`too many data points (${points}, max ${MAX_POINTS})`)
  if (points && jsonLength(values) > MAX_VEGA_CHARS) errors.push('chart data is too large')
  const mark = markOf(spec)
  if (!MARKS.includes(mark ?? ''))
    errors.push(`unsupported chart mark "${mark ?? marksOfLayers(spec)}" (expected bar, line, point or area)`)
  const encoding = recordOf(spec.encoding)
  if (!encoding.x && !encoding.y) errors.push('chart spec needs encoding.x or encoding.y')
  if (spec.transform && jsonLength(spec.transform) > MAX_TRANSFORM_CHARS)
    errors.push('chart transform is too large')
  return { ok: !errors.length, errors }
}

const marksOfLayers = ({ layer }: Spec) =>
  Array.isArray(layer) ? [...new Set(layer.map(recordOf).map(markOf))].join(' + ') : ''

/** Depth first, and without function calls, which a deep spec would exhaust. */
function walkKeys(spec: Spec): string[] {
  const errors: string[] = []
  const seen = new Set<unknown>()
  const open: [string, unknown][] = [['', spec]]
  for (let entry = open.pop(); entry; entry = open.pop()) {
    const [key, value] = entry
    if (DISALLOWED_KEYS.includes(key)) errors.push(`Vega-Lite spec must not contain "${key}"`)
    if (!value || typeof value !== 'object' || seen.has(value)) continue
    seen.add(value)
    for (const inner of Object.entries(value).reverse()) open.push(inner)
  }
  return errors
}

/** What is too deep to be written is too large. */
function jsonLength(value: unknown): number {
  try {
    return JSON.stringify(value).length
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

import { isRecord, recordOf } from '../records.ts'

export type Spec = Record<string, unknown>

export function markOf({ mark }: Spec): string | null {
  const type = isRecord(mark) ? mark.type : mark
  return typeof type === 'string' ? type : null
}

/**
 * Models put numbers on bars and dots on lines by further layers. The drawing has both by itself, so such a spec
 * is the chart of its first layer. Any other stays as it is, and has no mark.
 */
export function withoutLayers(spec: Spec): Spec {
  if (!Array.isArray(spec.layer)) return spec
  const [first = {}, ...others] = spec.layer.map(recordOf)
  const onlyAdorn = others.every((layer) => !layer.data && ['text', 'point'].includes(markOf(layer) ?? ''))
  if (!onlyAdorn) return spec
  const text = others.map((layer) => recordOf(layer.encoding).text).find(Boolean)
  return { ...spec, ...first, encoding: { text, ...recordOf(spec.encoding), ...recordOf(first.encoding) } }
}

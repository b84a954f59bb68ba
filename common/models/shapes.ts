import { is, type Shape } from '../shape.ts'
import { EFFORTS, type ModelRef, PROVIDERS, type ReasoningEffort } from './models.ts'

export const MODEL_REF: Shape<ModelRef> = is.record({
  provider: is.required(is.oneOf(...PROVIDERS)),
  id: is.required(is.text),
  server: is.text,
})

export const EFFORT: Shape<ReasoningEffort> = is.oneOf(...EFFORTS)

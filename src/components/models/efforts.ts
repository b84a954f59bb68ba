import type { ReasoningEffort } from '../../../common/models/models.ts'

export const EFFORTS: ReasoningEffort[] = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max']

/** What the bar across the top of the window holds, from start to end. */
import { Brand } from '../Brand.tsx'
import type { Place } from './entry.ts'

export const topBar: Place[] = [Brand]

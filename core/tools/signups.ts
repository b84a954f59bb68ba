import type { ToolDefinition } from '../../common/tools.ts'
import { handOver, submitForm } from './signups/asking.ts'
import { manageQueue, recordProgress, startSignup } from './signups/queue.ts'

/** The sign-up queue, and the two steps at which its agents stop for the person. */
export const signupTools: ToolDefinition[] = [manageQueue, startSignup, recordProgress, submitForm, handOver]

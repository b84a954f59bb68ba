import { ofGroup } from './arguments.ts'
import { handOver, submitForm } from './signups/asking.ts'
import { manageQueue, recordProgress, startSignup } from './signups/queue.ts'

/** The sign-up queue, and the two steps at which its agents stop for the person. */
export const signupTools = ofGroup('signups', [
  manageQueue,
  startSignup,
  recordProgress,
  submitForm,
  handOver,
])

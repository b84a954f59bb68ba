import type { Agent } from './agent.ts'

/** What an event leaves out has not changed. */
export type AgentChange = Pick<Agent, 'status' | 'usage'> &
  Partial<
    Pick<Agent, 'result' | 'error' | 'retry' | 'startedAt' | 'endedAt' | 'model' | 'swarmId' | 'swarmName'>
  > & {
    /** Null when a new run has begun. */
    recovery?: Agent['recovery'] | null
  }

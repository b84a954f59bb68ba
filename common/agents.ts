import type { Checkpoint } from './chats/chats.ts'

declare module './events.ts' {
  interface ServerEvents {
    'agent.checkpoint': {
      agentId: string
      checkpoint: Checkpoint
      checkpointCount: number
      used?: number
      limit?: number
      pct?: number
    }
  }
}

/** What each type of node does. It returns its output, or fails. */
import { asText } from '../../common/text.ts'
import type { NodeType } from '../../common/workflows/workflow.ts'
import { runAgent, runSwarm } from './agents.ts'
import { judge, runTournament } from './judging.ts'
import { deliverOutput } from './output.ts'
import { renderTemplate } from './prompt.ts'
import type { Step } from './run.ts'

export class Denial extends Error {}

export const NODE_WORK: Record<NodeType, (step: Step) => string | Promise<string>> = {
  trigger: ({ node }) => asText(node.config.message) || 'Started',
  agent: runAgent,
  web: runAgent,
  swarm: runSwarm,
  fanout: runSwarm,
  tournament: runTournament,
  branch: judge,
  approval: askApproval,
  output: deliverOutput,
}

/** Always asks, and waits as long as it takes. */
async function askApproval({ app, run, node }: Step): Promise<string> {
  const { workflowId, chatId, owner, signal } = run
  const message = renderTemplate(run, node, node.config.message)
  const answer = await app.approvals.request({
    tool: 'workflow_approval',
    risk: 'handoff',
    args: { workflow: workflowId, node: node.id },
    summary: message || `Allow this workflow to continue at "${node.label}"?`,
    ctx: { chatId, via: 'workflow', ...(owner && { owner }) },
    labels: { allow: 'Allow', deny: 'Deny' },
    signal,
  })
  if (answer !== 'allow') throw new Denial('Denied at the Approval node; the run was cancelled.')
  return 'Approved'
}

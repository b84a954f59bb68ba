import { asText } from '../../common/text.ts'
import type { Caller, Tool, ToolArgs } from '../../common/tools.ts'
import { fields, ofGroup, text } from './arguments.ts'
import { callerOf } from './studies.ts'

const TIMEOUT_MS = 120_000

const named = ({ workflow_id, workflow_name }: ToolArgs) => asText(workflow_id || workflow_name)

function find(args: ToolArgs, ctx: Caller) {
  const key = args.workflow_id ? 'id' : 'name'
  return ctx.app.workflows.list(callerOf(ctx)).find((workflow) => workflow[key] === named(args))
}

const runWorkflow: Tool = {
  name: 'run_workflow',
  work: 'starts',
  risk: 'agents',
  lasts: (args, ctx) => !!find(args, ctx),
  timeoutMs: TIMEOUT_MS,
  description:
    'Run a saved visual pipeline by id or name. Its nodes run in dependency order (agents, swarms, fan-outs, tournaments, judges, approvals and outputs) and the final result is posted in this chat. Returns right away; the run can be watched in the Workflows panel.',
  parameters: fields([], {
    workflow_id: text('The workflow id (wf_...) from the Workflows panel'),
    workflow_name: text("Or the workflow's name"),
  }),
  label: (args) => `Run workflow ${named(args)}`,
  async run(args, ctx) {
    const { workflows } = ctx.app
    const workflow = find(args, ctx)
    if (!workflow) {
      // No tool lists them, and people say "my quotes workflow" for "Quotes".
      const names = [...new Set(workflows.list(callerOf(ctx)).map(({ name }) => `"${name}"`))].join(', ')
      throw new Error(`${`No workflow ${named(args)}`.trim()}.${names && ` There are: ${names}.`}`)
    }
    const { id } = workflows.start(workflow, ctx.chatId)
    return {
      text: `Started workflow "${workflow.name}" (run ${id}). Its nodes are running; the final result will be posted in this chat and shown in the Workflows panel.`,
      meta: { workflowRunId: id },
    }
  },
}

export const workflowTools = ofGroup('agents', [runWorkflow])

import { buildSwarmGraph } from '../../../common/agents/graph.ts'
import type { SwarmStarted } from '../../../common/agents/swarm.ts'
import type { App } from '../../../common/app.ts'
import { errorText, notFound, StatusError } from '../../../common/errors.ts'
import { is, type RecordOf } from '../../../common/shape.ts'
import { AGENT_SPEC, fromSpec, uploadsOf } from '../../agents/requests.ts'
import { swarmStatus } from '../../agents/swarm-status.ts'
import { readingTools } from '../../agents/tool-lists.ts'
import type { Routes } from '../route.ts'

const NEW_SWARM = {
  name: is.text,
  reconcile: is.anything,
  instructions: is.text,
  chatId: is.orNull(is.id),
  // Either the agents are given,
  agents: is.list(is.record(AGENT_SPEC)),
  shared: is.text,
  // or they are planned.
  goal: is.text,
  count: is.plain,
  areas: is.list(is.anything),
  template: is.text,
  contextPaths: is.list(is.text),
  attachmentIds: is.list(is.text),
  tools: is.list(is.text),
  maxSteps: is.orNull(is.number),
}

type NewSwarm = RecordOf<typeof NEW_SWARM>

export function registerSwarmRoutes({ host, open }: Routes, app: App): void {
  const { agents } = app

  open('POST', '/api/swarms', NEW_SWARM, async ({ body, who }): Promise<SwarmStarted> => {
    const start = !body.agents?.length && body.goal && body.count ? startPlanned : startGiven
    const { swarmId, swarmName, agents } = await start(app, body, who?.user)
    return { swarmId, swarmName, count: agents.length }
  })

  open('POST', '/api/swarms/:id/reconcile', { instructions: is.text }, ({ params, body, who }) => {
    if (agents.mergeAgain(params.id, body.instructions)) return { ok: true }
    agents
      .reconcile({ swarmId: params.id, instructions: body.instructions, createdBy: 'user' })
      .catch((error) => {
        const reason = errorText(error)
        if (reason === 'Stopped') return
        app.events.emit('toast', { kind: 'bad', text: `Reconcile failed: ${reason}`, owner: who?.user })
      })
    return { ok: true }
  })

  open('POST', '/api/swarms/:id/stop', async ({ params }) => ({
    ok: true,
    merging: await agents.stopWorkers(params.id),
  }))

  open('POST', '/api/swarms/:id/pause', ({ params }) => ({ ok: true, ...agents.pauseSwarm(params.id) }))
  open('POST', '/api/swarms/:id/resume', ({ params }) => ({
    ok: true,
    ...agents.resumeSwarm(params.id),
  }))
  open('POST', '/api/swarms/:id/steer', { note: is.text, text: is.text }, ({ params, body }) => ({
    ok: true,
    ...agents.steerSwarm(params.id, body.note || body.text || ''),
  }))
  open('POST', '/api/swarms/:id/add-worker', { task: is.text, assignment: is.text }, ({ params, body }) => ({
    ok: true,
    agent: agents.publicAgent(agents.addSwarmWorker(params.id, body.task || body.assignment || '')),
  }))
  open('POST', '/api/swarms/:id/retry-stragglers', async ({ params }) => {
    const { retried } = await agents.retryStragglers(params.id)
    return { ok: true, retried: retried.map(({ id }) => id), count: retried.length }
  })
  open(
    'PATCH',
    '/api/swarms/:id/instructions',
    { instructions: is.text, text: is.text },
    ({ params, body }) => ({
      ok: true,
      ...agents.setSwarmInstructions(params.id, body.instructions ?? body.text ?? ''),
    }),
  )

  open('GET', '/api/swarms/:id/summary', ({ params }) => swarmStatus(agents, params.id))
  open('GET', '/api/swarms/:id/graph', ({ params, query }) => {
    const members = agents.members(params.id)
    if (!members.length) throw notFound()
    return buildSwarmGraph(members, { swarmId: params.id, expandedArea: query.get('area') })
  })
  host('POST', '/api/swarms/:id/export', async ({ params }) => ({
    path: await agents.exportSwarm(params.id),
  }))
}

function startPlanned(app: App, body: NewSwarm, owner?: string) {
  const { name, goal = '', count, areas, template, contextPaths = [], maxSteps, instructions, chatId } = body
  return app.agents.launchSwarm({
    name,
    goal,
    count,
    items: areas,
    template,
    contextPaths,
    maxSteps,
    instructions,
    owner,
    ...readingTools(body.tools, contextPaths.length > 0),
    attachments: uploadsOf(app, body.attachmentIds),
    reconcile: body.reconcile !== false,
    parentChatId: chatId,
    createdBy: 'user',
  })
}

function startGiven(app: App, body: NewSwarm, owner?: string) {
  const { name, shared, instructions = '', chatId: parentChatId = null } = body
  const agents = (body.agents ?? []).filter(({ task }) => task?.trim()).map((spec) => fromSpec(app, spec))
  if (!agents.length) throw new StatusError(400, 'No agents given')
  return app.agents.spawnSwarm({
    name,
    agents,
    shared,
    parentChatId,
    owner,
    createdBy: 'user',
    onWritten: ({ swarmId, swarmName, agents: [first] }) =>
      app.agents.startJob(swarmId, {
        name: swarmName,
        reconcile: body.reconcile !== false,
        instructions,
        parentChatId,
        createdBy: 'user',
        startedAt: Date.now(),
        notify: !!parentChatId,
        owner: first.owner,
      }),
  })
}

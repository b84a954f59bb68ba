import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import type { FileMeta } from '../../common/files.ts'
import { isId } from '../../common/ids.ts'
import { EFFORT, MODEL_REF } from '../../common/models/shapes.ts'
import { maySee } from '../../common/owners.ts'
import { checked, is, type RecordOf } from '../../common/shape.ts'
import type { SpawnOptions } from './spawn.ts'

/** One agent as a request describes it. What lets an agent act without asking is not among the fields. */
export const AGENT_SPEC = {
  name: is.orNull(is.text),
  task: is.orNull(is.text),
  model: is.orNull(is.either(is.text, MODEL_REF)),
  tools: is.list(is.text),
  allow: is.orNull(is.list(is.text)),
  maxSteps: is.orNull(is.number),
  reasoningEffort: is.orNull(EFFORT),
  attachmentIds: is.list(is.text),
}

const LONE_AGENT = is.record({
  ...AGENT_SPEC,
  parentChatId: is.orNull(is.id),
  area: is.orNull(is.text),
  focus: is.orNull(is.text),
  attachments: is.list(is.record({ id: is.required(is.id) })),
  swarmId: is.orNull(is.id),
  swarmName: is.orNull(is.text),
  role: is.oneOf('worker', 'reconciler', 'reconciler-group'),
})

/** What the program knows of a request, whatever that says itself. */
export type RequestContext = Pick<SpawnOptions, 'owner' | 'outboxId' | 'parentChatId'>

export function requestedAgent(app: App, request: unknown, context: RequestContext): SpawnOptions {
  const given = checked(LONE_AGENT, request)
  if (!given.task?.trim()) throw new StatusError(400, 'Give the agent a task.')
  const { parentChatId, area, focus, swarmId, swarmName, role } = given
  const attachmentIds = [...(given.attachmentIds ?? []), ...(given.attachments ?? []).map(({ id }) => id)]
  return {
    ...fromSpec(app, { ...given, attachmentIds }),
    parentChatId,
    area,
    focus,
    swarmId,
    swarmName,
    role,
    createdBy: 'user',
    ...context,
  }
}

export function fromSpec(app: App, spec: RecordOf<typeof AGENT_SPEC>): SpawnOptions {
  return {
    name: spec.name ?? undefined,
    task: spec.task ?? '',
    model: spec.model,
    tools: spec.tools,
    allow: spec.allow,
    maxSteps: spec.maxSteps,
    reasoningEffort: spec.reasoningEffort ?? undefined,
    attachments: uploadsOf(app, spec.attachmentIds),
  }
}

/** An id that names no upload, or with an `owner` somebody else's, drops out. */
export function uploadsOf({ store }: App, ids: unknown[] = [], owner?: string): FileMeta[] {
  const files = ids.filter(isId).flatMap((id) => store.fileMeta(id) ?? [])
  return files.filter((file) => maySee(file, owner))
}

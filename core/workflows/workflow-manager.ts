import type { App } from '../../common/app.ts'
import { found, notFound, StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { isOwnIn, memberIn } from '../../common/owners.ts'
import type { SavedWorkflow, Workflow, WorkflowRun } from '../../common/workflows/workflow.ts'
import { nameNewChat } from '../chats/title.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { ID, TEXT, TIMES } from '../store/forms.ts'
import { Removed } from '../store/removed.ts'
import { StudyRuns } from '../studies/study-runs.ts'
import { GRAPH } from './graph-form.ts'
import { normalize, type WorkflowInput } from './normalize.ts'
import { type LiveRun, newRun, publicRun, type WorkflowRuns } from './run.ts'
import { retryNode, WORKFLOW_RUNS } from './runner.ts'
import { validateWorkflow } from './validate.ts'

const WORKFLOW = { id: ID, name: TEXT, ...GRAPH, version: 1, ...TIMES }

/** The saved workflows and their runs. `user` is who asks: in an organisation everybody has only their own. */
export class WorkflowManager {
  app: App
  runs: WorkflowRuns
  #file: DataFile<Workflow[]>
  #removed = new Removed<Workflow>()

  constructor(app: App) {
    this.app = app
    this.runs = new StudyRuns(app, WORKFLOW_RUNS)
    this.#file = listFile(app.store, 'workflows.json', WORKFLOW)
  }

  /** The newest first. */
  list(user?: string): Workflow[] {
    return this.#file.read().filter((workflow) => isOwnIn(this.app, workflow, user))
  }

  get(id: string, user?: string): Workflow {
    return found(this.list(user).find((workflow) => workflow.id === id))
  }

  create(input: WorkflowInput, user?: string): SavedWorkflow {
    const now = Date.now()
    const owner = memberIn(this.app, user) ?? null
    const workflow = {
      id: uid('wf_'),
      ...normalize(input),
      owner,
      version: 1,
      createdAt: now,
      updatedAt: now,
    }
    return this.#save(workflow, (all) => [workflow, ...all])
  }

  update(id: string, input: WorkflowInput, user?: string): SavedWorkflow {
    const old = this.get(id, user)
    const workflow = { ...old, ...normalize(input, old), version: old.version + 1, updatedAt: Date.now() }
    return this.#save(workflow, (all) => all.map((other) => (other.id === id ? workflow : other)))
  }

  #save(workflow: Workflow, place: (all: Workflow[]) => Workflow[]): SavedWorkflow {
    const { errors, warnings } = validateWorkflow(workflow)
    if (errors.length) throw new StatusError(400, errors.join(' '))
    this.#file.write(place(this.#file.read()))
    return { workflow, warnings }
  }

  /** A removed workflow's runs stay, and those under way finish. For a moment it can be had back. */
  remove(id: string, user?: string): boolean {
    const workflow = this.list(user).find((workflow) => workflow.id === id)
    if (!workflow) return false
    this.#file.write(this.#file.read().filter((other) => other.id !== id))
    this.#removed.keep(id, workflow)
    return true
  }

  restore(id: string, user?: string): Workflow {
    const workflow = this.#removed.get(id)
    if (!workflow || !isOwnIn(this.app, workflow, user)) throw notFound()
    this.#removed.release(id)
    this.#file.write([workflow, ...this.#file.read()])
    return workflow
  }

  /** Returns at once. */
  start(workflow: Workflow, chatId?: string | null): WorkflowRun {
    const run = this.runs.start(newRun(workflow, chatId || null))
    nameNewChat(this.app, chatId, workflow.name)
    return publicRun(run)
  }

  /** The newest first. */
  async listRuns(workflowId: string, user?: string): Promise<WorkflowRun[]> {
    this.get(workflowId, user)
    await this.runs.loadFromDisk()
    const own = this.runs.list(memberIn(this.app, user)).filter((run) => run.workflowId === workflowId)
    return own
      .sort((a, b) => a.createdAt - b.createdAt)
      .reverse()
      .map(publicRun)
  }

  async getRun(id: string, user?: string): Promise<WorkflowRun> {
    return publicRun(await this.#findRun(id, user))
  }

  async retryNode(runId: string, nodeId: string, user?: string): Promise<WorkflowRun> {
    const run = await this.#findRun(runId, user)
    retryNode(this.runs, run, nodeId)
    return publicRun(run)
  }

  async #findRun(id: string, user?: string): Promise<LiveRun> {
    const run = await this.runs.find(id)
    if (!run || !isOwnIn(this.app, run, user)) throw notFound()
    return run
  }
}

import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import { found, notFound, StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { DEFAULT_ORG, isOwnIn } from '../../common/owners.ts'
import type { ProjectRecord } from '../../common/projects.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import { asText } from '../../common/text.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { maybe } from '../store/form.ts'
import { TEXT, TIMES } from '../store/forms.ts'
import { withOrganisations } from '../web-mode/organisations.ts'

const STORED = { id: TEXT, name: '', instructions: '', knowledge: '', org: maybe(''), ...TIMES }

export const PROJECT_INPUT = {
  name: is.plain,
  sharing: is.anything,
  org: is.plain,
  instructions: is.plain,
  knowledge: is.plain,
}
type ProjectInput = RecordOf<typeof PROJECT_INPUT>

/** A web user, or the owner of a chat; nobody for the local window. */
type Caller = { user?: string } | undefined

/**
 * One file in the host's folder serves the host and every organisation, so each operation reads it first. A member
 * sees what is shared in their organisation and changes only what they made; the host sees and changes everything.
 */
export class Projects {
  #app: App
  #file: DataFile<ProjectRecord[]>

  constructor(app: App) {
    this.#app = app
    this.#file = listFile((app.host ?? app).store, 'projects.json', STORED, {
      indent: 2,
      wrappedIn: ['projects'],
    })
  }

  /** The oldest first. */
  list(who?: Caller): ProjectRecord[] {
    return this.#file.read().filter((project) => this.#canView(project, who))
  }

  getVisible(id: string | null | undefined, who?: Caller): ProjectRecord | null {
    return (id && this.list(who).find((project) => project.id === id)) || null
  }

  assertVisible(id: string, who?: Caller): ProjectRecord {
    return found(this.getVisible(id, who))
  }

  create(who: Caller, body: ProjectInput): ProjectRecord {
    const { tenant } = this.#app
    const now = Date.now()
    const project: ProjectRecord = {
      id: uid('p_'),
      name: cleanName(body.name),
      org: tenant?.id ?? ('org' in body ? cleanOrg(body.org) : DEFAULT_ORG),
      sharing: cleanSharing(body.sharing),
      owner: (tenant && who?.user) || null,
      instructions: asText(body.instructions),
      knowledge: asText(body.knowledge),
      createdAt: now,
      updatedAt: now,
    }
    this.#save([...this.#file.read(), project])
    return project
  }

  update(id: string, who: Caller, patch: ProjectInput): ProjectRecord {
    const projects = this.#file.read()
    const project = this.#editable(projects, id, who)
    if ('name' in patch) project.name = cleanName(patch.name)
    if ('instructions' in patch) project.instructions = asText(patch.instructions)
    if ('knowledge' in patch) project.knowledge = asText(patch.knowledge)
    if ('sharing' in patch) project.sharing = cleanSharing(patch.sharing)
    if ('org' in patch && !this.#app.tenant) project.org = cleanOrg(patch.org)
    project.updatedAt = Date.now()
    this.#save(projects)
    return project
  }

  /** The project's chats stay, and go on without its text. */
  remove(id: string, who?: Caller): void {
    const projects = this.#file.read()
    const removed = this.#editable(projects, id, who)
    this.#save(projects.filter((project) => project !== removed))
  }

  /** What follows the system prompt in a chat of a project that the chat's owner may see. */
  promptBlock({ projectId, owner }: Chat): string {
    const project = this.getVisible(projectId, { user: owner })
    if (!project) return ''
    const parts = [`# Project: ${project.name || 'Untitled'}`, project.instructions, project.knowledge]
    return `\n\n${parts.filter(Boolean).join('\n\n')}`
  }

  #canView(project: ProjectRecord, who: Caller): boolean {
    const { tenant } = this.#app
    if (!tenant) return true
    return (
      project.org === tenant.id && (project.sharing !== 'private' || isOwnIn(this.#app, project, who?.user))
    )
  }

  #editable(projects: ProjectRecord[], id: string, who: Caller): ProjectRecord {
    const project = projects.find((project) => project.id === id)
    if (!project || !this.#canView(project, who) || !isOwnIn(this.#app, project, who?.user)) throw notFound()
    return project
  }

  #save(projects: ProjectRecord[]): void {
    this.#file.write(projects)
    for (const { events } of withOrganisations(this.#app.host ?? this.#app))
      events.emit('projects.updated', { at: Date.now() })
  }
}

function cleanName(value: unknown): string {
  const name = asText(value).trim()
  if (!name) throw new StatusError(400, 'Give the project a name.')
  return name
}

function cleanSharing(value: unknown): ProjectRecord['sharing'] {
  const sharing = asText(value) || 'org'
  if (sharing === 'org' || sharing === 'private') return sharing
  throw new StatusError(400, 'Sharing must be "org" or "private".')
}

const cleanOrg = (value: unknown) => asText(value).trim() || null

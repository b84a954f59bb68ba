import type { App } from '../../common/app.ts'
import { notFound } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { DEFAULT_ORG, visible } from '../../common/owners.ts'
import {
  type PromptTemplate,
  searchTemplates,
  type TemplateFilters,
} from '../../common/prompt-library/template.ts'
import {
  extractVariables,
  renderTemplate,
  type TemplateValues,
} from '../../common/prompt-library/variables.ts'
import { type DataFile, noteUse } from '../store/data-file.ts'
import { Removed } from '../store/removed.ts'
import { cleanFields, type TemplateInput } from './fields.ts'
import { matchTemplates, promptLibraryBlock } from './prompt.ts'
import { templatesFile } from './templates-file.ts'

const MATCHES_IN_PROMPT = 3

/**
 * Prompts with blanks. The host sees and changes all of them. In an organisation, `member` sees their own and
 * those shared with it, and changes only their own.
 */
export class PromptLibrary {
  #app: App
  #file: DataFile<PromptTemplate[]>
  #removed = new Removed<PromptTemplate>()

  constructor(app: App) {
    this.#app = app
    this.#file = templatesFile(app)
  }

  /** Knows the scope `mine`, too. */
  search(filters: TemplateFilters, member?: string, { forModel = false } = {}): PromptTemplate[] {
    const found = searchTemplates(forModel ? this.#told(member) : this.#list(member), filters)
    return filters.scope === 'mine' ? found.filter(({ owner }) => owner === (member ?? null)) : found
  }

  create(input: TemplateInput, member?: string): PromptTemplate {
    const fields = cleanFields(input)
    const now = Date.now()
    const template = {
      id: uid('pt_'),
      ...fields,
      owner: member ?? null,
      org: this.#app.tenant?.id ?? (input.org?.trim() || DEFAULT_ORG),
      uses: 0,
      lastUsedAt: null,
      revision: 1,
      createdAt: now,
      updatedAt: now,
      variables: extractVariables(fields.body),
    }
    this.#file.write([...this.#file.read(), template])
    this.#announce(template.id)
    return template
  }

  update(id: string, patch: TemplateInput, member?: string): PromptTemplate {
    const old = this.#editable(id, member)
    const fields = cleanFields(patch, old)
    const template = this.#replace({
      ...old,
      ...fields,
      org: this.#app.tenant || patch.org === undefined ? old.org : patch.org?.trim() || null,
      revision: old.revision + 1,
      updatedAt: Date.now(),
      variables: extractVariables(fields.body),
    })
    this.#announce(id)
    return template
  }

  remove(id: string, member?: string): void {
    this.#removed.keep(id, this.#editable(id, member))
    this.#file.write(this.#file.read().filter((template) => template.id !== id))
    this.#announce(id)
  }

  bringBack(id: string, member?: string): PromptTemplate {
    const template = visible(this.#removed.get(id), member)
    this.#file.write([...this.#file.read(), template])
    this.#removed.release(id)
    this.#announce(id)
    return template
  }

  /** Fills a template; only a text that came out whole counts as a use. */
  use(id: string, values: TemplateValues, member?: string, { leavesNoTrace = false } = {}) {
    const template = this.#visible(id, member)
    const rendered = renderTemplate(template.body, values)
    if (leavesNoTrace) return { rendered, template }
    const used = { ...template, uses: template.uses + 1, lastUsedAt: Date.now() }
    noteUse(() => this.#replace(used))
    return { rendered, template: used }
  }

  /** The templates that go with a request to the model. */
  promptBlock(request: string): string {
    return promptLibraryBlock(matchTemplates(this.#told(), request).slice(0, MATCHES_IN_PROMPT))
  }

  #list(member?: string): PromptTemplate[] {
    const { tenant } = this.#app
    const all = this.#file.read()
    if (!tenant) return all
    return all.filter(({ org, scope, owner }) => org === tenant.id && (scope === 'org' || owner === member))
  }

  /** The host may look after everybody's templates, but its own models learn of no member's private ones. */
  #told(member?: string): PromptTemplate[] {
    return this.#list(member).filter(({ scope, owner }) => scope === 'org' || owner === (member ?? null))
  }

  #visible(id: string, member?: string): PromptTemplate {
    const template = this.#list(member).find((template) => template.id === id)
    if (!template) throw notFound()
    return template
  }

  #editable(id: string, member?: string): PromptTemplate {
    const template = this.#visible(id, member)
    if (this.#app.tenant && template.owner !== member) throw notFound()
    return template
  }

  #replace(template: PromptTemplate): PromptTemplate {
    this.#file.write(this.#file.read().map((old) => (old.id === template.id ? template : old)))
    return template
  }

  #announce(id: string): void {
    this.#app.events.emit('prompt-library.updated', { id })
  }
}

import type { App } from '../../common/app.ts'
import { notFound, StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { isOwnIn } from '../../common/owners.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import {
  type BuiltinStarter,
  DEFAULT_CATEGORY,
  extractPlaceholders,
  isBuiltinId,
  needsHost,
  rankStarters,
  type Starter,
  type StarterTemplate,
} from '../../common/starters.ts'
import type { WebUser } from '../../common/state.ts'
import { asText, cleanLine } from '../../common/text.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { maybe, optional } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'
import { Removed } from '../store/removed.ts'
import { CATALOG } from './catalog.ts'

const MAX_TITLE = 120
const MAX_CATEGORY = 60
const MAX_DESCRIPTION = 200
const MAX_TEMPLATE = 20_000

const STORED = {
  id: TEXT,
  template: TEXT,
  title: '',
  category: optional(''),
  description: optional(''),
  uses: maybe(0),
}

export const STARTER_INPUT = {
  title: is.plain,
  category: is.plain,
  description: is.plain,
  template: is.plain,
  pinned: is.anything,
  owner: is.orNull(is.text),
}
type StarterInput = RecordOf<typeof STARTER_INPUT>

/** The templates that people saved, newest first. The file is the only state: every operation reads it first. */
export class Starters {
  #app: App
  #file: DataFile<StarterTemplate[]>
  #removed = new Removed<StarterTemplate>()

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, 'starters.json', STORED, { wrappedIn: ['starters'] })
  }

  list(who?: WebUser): StarterTemplate[] {
    return this.#file.read().filter((starter) => isOwnIn(this.#app, starter, who?.user))
  }

  /** Somebody's own templates and the built-in ones that they can use, in the order in which they are shown. */
  offered(who?: WebUser): Starter[] {
    const isLimited = !!this.#app.tenant || who?.scoped
    const builtin = CATALOG.filter((starter) => !(isLimited && needsHost(starter)))
    return rankStarters([...builtin, ...this.list(who)].map(publicForm))
  }

  create(who: WebUser | undefined, body: StarterInput): Starter {
    const now = Date.now()
    const starter: StarterTemplate = {
      id: uid('st_'),
      title: cleanTitle(body.title),
      category: cleanLine(body.category, MAX_CATEGORY) || DEFAULT_CATEGORY,
      description: cleanLine(body.description, MAX_DESCRIPTION),
      template: checkedText(body.template),
      owner: who?.user || (!this.#app.tenant && body.owner) || null,
      pinned: body.pinned === true,
      uses: 0,
      lastUsedAt: null,
      createdAt: now,
      updatedAt: now,
    }
    this.#file.write([starter, ...this.#file.read()])
    return publicForm(starter)
  }

  update(id: string, who: WebUser | undefined, patch: StarterInput): Starter {
    return this.#change(id, who, (starter) => {
      if ('title' in patch) starter.title = cleanTitle(patch.title)
      if ('template' in patch) starter.template = checkedText(patch.template)
      if ('category' in patch) starter.category = cleanLine(patch.category, MAX_CATEGORY)
      if ('description' in patch) starter.description = cleanLine(patch.description, MAX_DESCRIPTION)
      if ('pinned' in patch) starter.pinned = patch.pinned === true
    })
  }

  use(id: string, who?: WebUser): Starter {
    return this.#change(id, who, (starter) => {
      starter.uses = (starter.uses || 0) + 1
      starter.lastUsedAt = Date.now()
    })
  }

  remove(id: string, who?: WebUser): void {
    const starters = this.#file.read()
    const removed = this.#find(starters, id, who)
    this.#file.write(starters.filter((starter) => starter !== removed))
    this.#removed.keep(id, removed)
  }

  bringBack(id: string, who?: WebUser): Starter {
    const starter = this.#own(this.#removed.get(id), who)
    this.#file.write([starter, ...this.#file.read()])
    this.#removed.release(id)
    return publicForm(starter)
  }

  #change(id: string, who: WebUser | undefined, change: (starter: StarterTemplate) => void): Starter {
    const starters = this.#file.read()
    const starter = this.#find(starters, id, who)
    change(starter)
    starter.updatedAt = Date.now()
    this.#file.write(starters)
    return publicForm(starter)
  }

  #find(starters: StarterTemplate[], id: string, who?: WebUser): StarterTemplate {
    return this.#own(
      starters.find((starter) => starter.id === id),
      who,
    )
  }

  #own(starter: StarterTemplate | undefined, who?: WebUser): StarterTemplate {
    if (!starter || !isOwnIn(this.#app, starter, who?.user)) throw notFound()
    return starter
  }
}

const publicForm = (starter: StarterTemplate | BuiltinStarter): Starter => ({
  ...starter,
  builtin: isBuiltinId(starter.id),
  placeholders: extractPlaceholders(starter.template),
})

function cleanTitle(value: unknown): string {
  const title = cleanLine(value, MAX_TITLE)
  if (!title) throw new StatusError(400, 'Give the template a title.')
  return title
}

function checkedText(value: unknown): string {
  const text = asText(value)
  if (!text.trim()) throw new StatusError(400, 'Give the template text.')
  if (text.length > MAX_TEMPLATE) throw new StatusError(400, 'Template text is too long.')
  return text
}

import { StatusError } from '../../common/errors.ts'
import { STARTER_MODES, type TemplateFields } from '../../common/prompt-library/template.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import { asText, oneLine, splitAt } from '../../common/text.ts'

const MAX_TITLE = 120
const MAX_BODY = 50_000
const MAX_TAGS = 20
const MAX_TAG_CHARS = 40
const MAX_PROJECT_ID = 100
const SHORTCUT = /^[a-z0-9][a-z0-9_-]{0,60}$/

/** `text` and `prompt` are other names for the body. */
export const TEMPLATE_INPUT = {
  title: is.plain,
  body: is.plain,
  text: is.plain,
  prompt: is.plain,
  shortcut: is.plain,
  tags: is.either(is.plain, is.list(is.plain)),
  scope: is.plain,
  projectId: is.plain,
  starterMode: is.plain,
  starter_mode: is.plain,
  favorite: is.plain,
  org: is.orNull(is.text),
}
export type TemplateInput = RecordOf<typeof TEMPLATE_INPUT>

/** What the input leaves out stays as it was. One field that breaks its rule fails them all. */
export function cleanFields(input: TemplateInput, old?: TemplateFields): TemplateFields {
  const given = { ...old, ...input }
  return {
    title: cleanTitle(given.title),
    body: cleanBody(input.body ?? input.text ?? input.prompt ?? given.body),
    shortcut: cleanShortcut(given.shortcut),
    tags: cleanTags(given.tags),
    scope: cleanScope(given.scope),
    projectId: asText(given.projectId).slice(0, MAX_PROJECT_ID) || null,
    starterMode: cleanMode(input.starterMode ?? input.starter_mode ?? given.starterMode),
    favorite: given.favorite === true,
  }
}

function cleanTitle(given: unknown): string {
  const title = oneLine(asText(given))
  if (!title) throw new Error('Give the template a title.')
  if (title.length > MAX_TITLE) throw new Error(`Title must be ${MAX_TITLE} characters or fewer.`)
  return title
}

function cleanBody(given: unknown): string {
  const body = asText(given)
  if (!body.trim()) throw new Error('Template body is required.')
  if (body.length > MAX_BODY) throw new Error(`Template body must be ${MAX_BODY} characters or fewer.`)
  return body
}

function cleanShortcut(given: unknown): string {
  const shortcut = asText(given).trim().replace(/^\/+/, '').toLowerCase().replace(/\s+/g, '-')
  if (shortcut && !SHORTCUT.test(shortcut))
    throw new Error('Shortcut must be lowercase letters, numbers, - or _ (for example /summarize).')
  return shortcut
}

function cleanTags(given: unknown): string[] {
  const tags = splitAt(',', given).map((tag) => tag.toLowerCase().slice(0, MAX_TAG_CHARS))
  return [...new Set(tags)].slice(0, MAX_TAGS)
}

function cleanScope(given: unknown): TemplateFields['scope'] {
  const scope = given || 'private'
  if (scope !== 'private' && scope !== 'org') throw new StatusError(400, 'Scope must be "private" or "org".')
  return scope
}

function cleanMode(given: unknown): TemplateFields['starterMode'] {
  const mode = STARTER_MODES.find((mode) => mode === asText(given || 'chat').toLowerCase())
  if (!mode) throw new StatusError(400, `Starter mode must be one of ${STARTER_MODES.join(', ')}.`)
  return mode
}

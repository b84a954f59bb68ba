import { type PersonProfile, searchPeople } from '../../common/people.ts'
import { checked, is } from '../../common/shape.ts'
import type { ToolArgs, ToolContext, ToolDefinition } from '../../common/tools.ts'
import { PERSON_FIELDS } from '../people/input.ts'
import { textParameters } from './arguments.ts'

const PERSON = is.record(PERSON_FIELDS)
const DETAILS = ['role', 'phone', 'email', 'website', 'notes']

export const peopleTools: ToolDefinition[] = [
  {
    name: 'people_list',
    category: 'memory',
    risk: 'read',
    description:
      'List people profiles the assistant remembers, optionally searching by name, relationship, organization or role. Never returns secrets.',
    parameters: { type: 'object', properties: textParameters('query', 'search') },
    label: (args) => (queryOf(args) ? `People: search "${queryOf(args)}"` : 'People: list'),
    async run(args, { app, owner }) {
      const found = searchPeople(app.people.list({ owner }), queryOf(args))
      return found.map(personLine).join('\n') || 'No people profiles found.'
    },
  },
  {
    name: 'people_get',
    category: 'memory',
    risk: 'read',
    description: 'Get one people profile by id or name, with its facts and contact details.',
    parameters: { type: 'object', properties: textParameters('id', 'name') },
    label: (args) => `People: get ${shownKey(args)}`,
    async run(args, { app, owner }) {
      const person = app.people.get(keyOf(args), { owner })
      if (!person) throw noProfile(args)
      return JSON.stringify(person, null, 1)
    },
  },
  {
    name: 'people_remember',
    category: 'memory',
    risk: 'read',
    description:
      'Create or update a people profile, deduplicating by normalized name. Give a fact to save about them; low-confidence facts are proposed for confirmation instead of being saved.',
    parameters: {
      type: 'object',
      properties: {
        ...textParameters(
          'name',
          'fact',
          'text',
          'relationship',
          'org',
          'organization',
          ...DETAILS,
          'source',
        ),
        confidence: { type: 'number' },
      },
      required: ['name'],
    },
    label: ({ name }) => `Remember person: ${name ?? ''}`,
    async run(args, ctx) {
      const { app, owner } = ctx
      refuseInPrivate(ctx)
      if (app.tenant && !owner) throw new Error('This chat has no signed-in owner, so it cannot save people.')
      const { person, text } = app.people.remember(checked(PERSON, args), { owner })
      app.events.emit('people.updated', { id: person?.id ?? null })
      return text
    },
  },
  {
    name: 'people_update',
    category: 'memory',
    risk: 'read',
    description:
      'Update a people profile by id or name (relationship, organization, role, contact, notes, facts).',
    parameters: {
      type: 'object',
      properties: textParameters('id', 'name', 'relationship', 'org', ...DETAILS),
    },
    label: (args) => `Update person: ${shownKey(args)}`,
    async run(args, ctx) {
      const { app, owner } = ctx
      refuseInPrivate(ctx)
      const person = app.people.update(keyOf(args), checked(PERSON, args), { owner })
      if (!person) throw noProfile(args)
      app.events.emit('people.updated', { id: person.id })
      return `Updated ${person.displayName}.`
    },
  },
  {
    name: 'people_forget',
    category: 'memory',
    risk: 'write',
    description:
      'Forget a person: hard-deletes their profile and all facts about them. Use only when the user asks to forget someone.',
    parameters: { type: 'object', properties: textParameters('id', 'name') },
    label: (args) => `Forget person: ${shownKey(args)}`,
    async run(args, { app, owner }) {
      if (!app.people.forget(keyOf(args), { owner })) throw noProfile(args)
      app.events.emit('people.updated', { id: null })
      return `Forgot ${shownKey(args)} and all facts about them.`
    },
  },
  {
    name: 'people_merge',
    category: 'memory',
    risk: 'write',
    description:
      'Merge duplicate people profiles: merge the source profile into the target profile, keeping the newest last-seen date and all facts, then remove the duplicate.',
    parameters: {
      type: 'object',
      properties: textParameters('from_id', 'into_id', 'source_id', 'target_id'),
      required: ['from_id', 'into_id'],
    },
    label: (args) => `Merge people into ${args.into_id || args.target_id || ''}`,
    async run(args, { app, owner }) {
      const from = args.from_id || args.source_id
      const into = args.into_id || args.target_id
      if (!from || !into) throw new Error('people_merge needs from_id and into_id.')
      const person = app.people.merge(String(from), String(into), { owner })
      if (!person) throw new Error('No such people profile to merge.')
      app.events.emit('people.updated', { id: person.id })
      return `Merged into ${person.displayName}.`
    },
  },
]

const queryOf = (args: ToolArgs) => String(args.query || args.search || '')
/** The id is exact, the name is what the person knows. */
const keyOf = (args: ToolArgs) => String(args.id || args.name || '')
const shownKey = (args: ToolArgs) => String(args.name || args.id || '')

const noProfile = (args: ToolArgs) => new Error(`No people profile found for "${keyOf(args)}".`)

function refuseInPrivate({ app, chatId }: ToolContext): void {
  if (app.store.leavesNoTrace(chatId)) throw new Error('People are not remembered in private chats.')
}

function personLine({ id, displayName, relationship, org, role, lastSeenAt }: PersonProfile): string {
  const who = [`${displayName}${relationship && ` (${relationship})`}`, org, role].filter(Boolean).join(', ')
  const seen = lastSeenAt ? new Date(lastSeenAt).toLocaleDateString() : 'never'
  return `- ${who} — last seen ${seen} [id ${id}]`
}

import type { App } from '../../common/app.ts'
import { notFound } from '../../common/errors.ts'
import { isId } from '../../common/ids.ts'
import { maySee, type Owned, ownerOf } from '../../common/owners.ts'
import type { WebUser } from '../../common/state.ts'
import type { UsageSnapshot } from '../../common/usage.ts'
import type { EventFilter } from '../events/hub.ts'
import { personalSettings } from './settings-view.ts'

/** Whose swarm each is: the owner of its first agent. */
function swarmOwners(app: App): Map<string, string | undefined> {
  const owners = new Map<string, string | undefined>()
  for (const [swarmId, [first]] of app.agents.swarms) owners.set(swarmId, first.owner)
  return owners
}

type OwnerTest = (app: App, id: string, who: WebUser) => boolean

/** What the `id` in a path must name, by the path's first word after `/api/`. */
const OWNED: Record<string, OwnerTest> = {
  chats: (app, id, { user }) => app.store.chatOwner(id) === user,
  files: (app, id, { user }) => app.store.fileMeta(id)?.owner === user,
  people: (app, id, { user }) => !!app.people.get(id, { owner: user }),
  tasks: (app, id, { user }) => app.tasks.get(id)?.owner === user,
  tutor: (app, id, who) => !!app.tutor.getVisible(id, who),
  decks: (app, id, { user }) => !!app.decks.get(id, user),
  sites: (app, id, { user }) => !!app.sites.get(id, user),
  artifacts: (app, id, { user }) => !!app.artifacts.get(id, user),
  libraries: (app, id, { user }) => !!app.knowledge.get(id, user),
  agents: (app, id, { user }) => app.agents.get(id)?.owner === user,
  schedules: (app, id, { user }) => app.schedules.get(id)?.owner === user,
  swarms: (app, id, { user }) => app.agents.ownsSwarm(id, user),
  approvals: (app, id, { user }) => app.approvals.get(id)?.owner === user,
}

/** Families whose routes look after their owners themselves. Any other one is closed until it says how. */
const SELF_SCOPED = new Set([
  'verifications',
  'compare',
  'documents',
  'bids',
  'outbox',
  'mcp',
  'research',
  'workflows',
  'story',
  'memory',
  'inline',
  'projects',
  'starters',
  'folders',
  'playbooks',
  'gallery',
  'prompt-library',
  'github',
])

/** What was deleted cannot be looked up any more: whoever keeps it for a moment knows whose it was. */
const BRINGS_BACK = /^\/api\/\w+\/[^/]+\/bring-back$/

/** Fields that name somebody else's things, or say whose a new thing is: no member sends them. */
const HOST_FIELDS = ['owner', 'attachments', 'createdBy', 'swarmId', 'swarmName', 'contextPaths']
/** Families in which a role gives an agent rights. Elsewhere it is a field like any other. */
const WITH_AGENT_ROLES = new Set(['agents', 'swarms'])

/** Ends a request for what is not the web user's own, and narrows its body to what is. */
export function guard(
  app: App,
  pathname: string,
  params: Record<string, string>,
  body: Record<string, any>,
  who: WebUser,
): void {
  const family = pathname.split('/')[2]
  const isSelfScoped = SELF_SCOPED.has(family) || BRINGS_BACK.test(pathname)
  if (params.id !== undefined && !isSelfScoped && !OWNED[family]?.(app, params.id, who)) {
    throw notFound()
  }
  narrowBody(app, body, who, WITH_AGENT_ROLES.has(family))
}

/** Leaves in a body only what is the web user's own; also for one that travels inside another, to be sent later. */
export function narrowBody(app: App, body: Record<string, any>, { user }: WebUser, agents = true): void {
  const ownsChat = (id: unknown) => isId(id) && app.store.chatOwner(id) === user
  const ownsFile = (id: unknown) => isId(id) && app.store.fileMeta(id)?.owner === user

  for (const holder of [body, ...(Array.isArray(body.agents) ? body.agents : [])]) {
    if (Array.isArray(holder?.attachmentIds)) holder.attachmentIds = holder.attachmentIds.filter(ownsFile)
  }
  if (Array.isArray(body.ids)) body.ids = body.ids.filter(ownsChat)
  for (const key of ['parentChatId', 'chatId']) if (body[key] && !ownsChat(body[key])) body[key] = null
  for (const key of HOST_FIELDS) delete body[key]
  if (agents) delete body.role
}

/** What one caller may see in lists; everything, but for a member of an organisation. */
export function webScope(app: App, who?: WebUser) {
  const user = ownerOf(who)
  const owns = (record: Owned) => maySee(record, user)
  return {
    chat: owns,
    chatId: (id: string) => !user || app.store.chatOwner(id) === user,
    agent: owns,
    approval: owns,
    usage: (snapshot: UsageSnapshot): UsageSnapshot => {
      if (!user) return snapshot
      return {
        ...ownUsage(app, snapshot, user, swarmOwners(app)),
        ...(snapshot.days && { days: { [user]: snapshot.days[user] ?? {} } }),
      }
    },
  }
}

function ownUsage<T extends Partial<UsageSnapshot>>(
  app: App,
  usage: T,
  user: string,
  swarms: Map<string, string | undefined>,
): T {
  const keep = <V>(record: Record<string, V> = {}, isOwn: (id: string) => boolean) =>
    Object.fromEntries(Object.entries(record).filter(([id]) => isOwn(id)))
  return {
    ...usage,
    chats: keep(usage.chats, (id) => app.store.chatOwner(id) === user),
    swarms: keep(usage.swarms, (id) => swarms.get(id) === user),
  }
}

/**
 * Features of the host alone, and lists of which members hear nothing: what shows them such a list reads it again by
 * itself, after their own change or after an answer.
 */
const NOT_FOR_MEMBERS =
  /^(app|artifact|auth|browser|canvas|dashboard|fileindex|focusgroup|gallery|github|inline|localmodels|media|outbox|people|playbooks|prompt-library|quickask|screen|search|signup|site|tournament|tray|vault|weblink)\b/

/** Which events a member of an organisation gets, by the first rule that fits. Without a rule nobody gets one. */
export function eventRules(
  app: App,
  user: string,
): [types: RegExp, verdict: (payload: any) => boolean | object][] {
  const swarms = new Map<string, string | undefined>()
  const ownsSwarm = (id: string) => {
    if (!swarms.has(id)) {
      const owners = swarmOwners(app)
      if (owners.has(id)) swarms.set(id, owners.get(id))
    }
    return swarms.get(id) === user
  }
  const byOwner = (payload: Owned) => payload.owner === user
  const byChat = (payload: { chatId?: string }) =>
    !!payload.chatId && app.store.chatOwner(payload.chatId) === user

  return [
    [/^compare\./, byOwner],
    [/^(library|study)\./, byOwner],
    [/^(chat\.(meta|private|deleted)|agent\.(created|removed)|approval\.(request|resolved))$/, byOwner],
    [/^(folders|chats\.bulk|undo|reply)$/, byOwner],
    [/^(chat\.|msg\.|verification\.|bookmark\.updated$|recovery\.)/, byChat],
    [/^file\./, ({ fileId }) => app.store.fileMeta(fileId)?.owner === user],
    [/^agent\./, (payload) => app.agents.get(payload.agentId)?.owner === user],
    [/^swarm\.steered$/, (payload) => ownsSwarm(payload.swarmId)],
    [/^(bid$|story\.update$|schedule\.|calendar\.changed$|workflow\.|tasks\.|tutor\.|document\.)/, byOwner],
    [/^(toast|research)$/, (payload) => !payload.owner || byOwner(payload)],
    [
      /^usage$/,
      (payload) => {
        for (const id of Object.keys(payload.swarms ?? {})) ownsSwarm(id)
        return ownUsage(app, payload, user, swarms)
      },
    ],
    [/^settings$/, () => personalSettings(app, user)],
    [/^(secrets|status|models\.corrected|mcp\.status|usage\.budget|projects\.updated)$/, () => true],
    [NOT_FOR_MEMBERS, () => false],
  ]
}

/** What one member of an organisation gets of its event stream. */
export function eventFilter(app: App, user: string): EventFilter {
  const rules = eventRules(app, user)
  return (type, payload) => {
    if (typeof payload !== 'object' || payload === null) return false
    return rules.find(([types]) => types.test(type))?.[1](payload) ?? false
  }
}

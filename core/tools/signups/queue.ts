import { plainRows } from '../../../common/plain-rows.ts'
import { isRecord } from '../../../common/records.ts'
import { SIGNUP_STATUSES, type SignupItem } from '../../../common/signups.ts'
import { asText, lines, oneLine } from '../../../common/text.ts'
import type { Caller, Tool, ToolArgs } from '../../../common/tools.ts'
import { NOT_IN_PRIVATE, noSuchSignup, type SignupQueue } from '../../signups/signup-queue.ts'
import { fields, TEXT_LIST, text, textParameters } from '../arguments.ts'

const STATUS = text(`Usually one of: ${SIGNUP_STATUSES.join(', ')}`)

const idOf = ({ id, signup_id, signupId }: ToolArgs) => asText(id || signup_id || signupId)

function neededId(args: ToolArgs, call: string): string {
  if (!idOf(args)) throw new Error(`${call} needs an id`)
  return idOf(args)
}

/** An agent whose chat was deleted meanwhile still reports on its sign-up. */
export const isPrivate = ({ app, agentId, chatId }: Caller): boolean =>
  agentId ? !!app.agents.get(agentId)?.private : app.store.leavesNoTrace(chatId)

/** The caller's own item of that id, else the one that the calling agent was started for. */
export function findItem(ctx: Caller, { signup_id, signupId, id }: ToolArgs): SignupItem | undefined {
  const { app, agentId } = ctx
  const named = app.signups!.get(asText(signup_id || signupId || id), app.approvals.ownerOf(ctx))
  return named ?? app.signups!.list().find((item) => agentId && item.agentId === agentId)
}

const lineOf = ({ id, site, url, identity, status, needs, notes }: SignupItem) => {
  const facts = [identity || 'no identity', status, needs.length > 0 && `needs ${needs.join(', ')}`, notes]
  return `- ${site} (${url || 'no address'}) — ${facts.filter(Boolean).join(' — ')} [${id}]`
}

/** Only what the call gives: a key without a value would empty the status note. */
function fieldsOf({ site, url, address, identity, needs, notes, status, status_note, note }: ToolArgs) {
  const fields = {
    site,
    url: url ?? address,
    identity,
    needs,
    notes,
    status,
    statusNote: status_note ?? note,
  }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null))
}

const ACTIONS: Record<string, (queue: SignupQueue, args: ToolArgs, owner: string | null) => string> = {
  list: (queue, _args, owner) => queue.list(owner).map(lineOf).join('\n') || 'No sites in the sign-up queue.',
  add(queue, args, owner) {
    const { site, id } = queue.add({ ...fieldsOf(args), address: args.address }, owner)
    return `Added ${site} to the sign-up queue (${id}).`
  },
  update(queue, args, owner) {
    const id = neededId(args, 'signup_queue update')
    const item = queue.update(id, fieldsOf(args), owner)
    if (!item) throw noSuchSignup(id)
    return `Updated ${item.site}: ${item.status}`
  },
  remove(queue, args, owner) {
    const id = neededId(args, 'signup_queue remove')
    if (!queue.remove(id, owner)) throw noSuchSignup(id)
    return `Removed sign-up ${id}.`
  },
}

const itemOf = (args: ToolArgs, { app, ...ctx }: Caller) =>
  app.signups!.get(idOf(args), app.approvals.ownerOf(ctx))

/** Where none is named, a site means adding it and nothing at all means listing. */
function actionOf(args: ToolArgs): string {
  if (args.action) return asText(args.action).toLowerCase()
  if (args.site || args.url || args.address) return 'add'
  return idOf(args) ? '' : 'list'
}

const withItem = (args: ToolArgs): ToolArgs => ({ ...(isRecord(args.item) && args.item), ...args })

export const manageQueue: Tool = {
  name: 'signup_queue',
  risk: 'read',
  lasts: (args, ctx) => !!itemOf(withItem(args), ctx),
  description:
    'List, add, update or remove sites in the sign-up queue (sites that need an account). One person sees only their own sites; the host app sees all.',
  parameters: fields([], {
    action: { type: 'string', enum: Object.keys(ACTIONS) },
    ...textParameters('id', 'signup_id', 'site', 'url', 'address', 'identity', 'notes', 'status_note'),
    needs: TEXT_LIST,
    status: STATUS,
    item: { type: 'object' },
  }),
  label: ({ action }) => `Sign-up queue: ${asText(action) || 'list'}`,
  summary(given, ctx) {
    const args = withItem(given)
    const { id, signup_id, signupId, action, item, ...change } = args
    const verb = action === 'remove' ? 'Remove' : 'Change'
    const site = (ctx && itemOf(args, ctx)?.site) ?? idOf(args)
    return lines(
      `${verb} "${site}" in the sign-up queue`,
      Object.keys(change).length > 0 && plainRows(change),
    )
  },
  async run(given, ctx) {
    const args = withItem(given)
    const action = actionOf(args)
    if (!Object.hasOwn(ACTIONS, action))
      throw new Error('signup_queue needs action list, add, update or remove')
    if (action !== 'list' && isPrivate(ctx)) throw new Error(NOT_IN_PRIVATE)
    return ACTIONS[action](ctx.app.signups!, args, ctx.app.approvals.ownerOf(ctx))
  },
}

export const startSignup: Tool = {
  name: 'signup_start',
  risk: 'agents',
  // Its agent types who the person is into a page that may be a stranger's.
  lasts: (args, ctx) => !!itemOf(args, ctx),
  description:
    'Start a sign-up agent for a queued site. The agent fills in the registration in the browser while the person watches, and stops for approval before anything is submitted.',
  parameters: fields([], textParameters('id', 'signup_id')),
  label: (args) => `Start sign-up: ${idOf(args)}`,
  summary(args, ctx) {
    const { site = idOf(args), url } = (ctx && itemOf(args, ctx)) ?? {}
    return lines(`Have an agent fill in the registration of "${site}"`, url && `Address: ${oneLine(url)}`)
  },
  async run(args, ctx) {
    const { app, chatId } = ctx
    const owner = app.approvals.ownerOf(ctx)
    const { site, agentId } = app.signups!.start(neededId(args, 'signup_start'), { owner, chatId })
    return `Started sign-up for ${site}. Agent ${agentId} is working in the browser; the person can watch it in the Browser panel. It will stop for approval before submitting.`
  },
}

export const recordProgress: Tool = {
  name: 'signup_update',
  risk: 'read',
  description: 'Record progress on a sign-up queue item (status and a short note).',
  parameters: fields([], { ...textParameters('id', 'signup_id', 'note', 'status_note'), status: STATUS }),
  label: ({ status }) => `Sign-up update: ${asText(status)}`,
  async run(args, ctx) {
    if (isPrivate(ctx)) throw new Error(NOT_IN_PRIVATE)
    const found = findItem(ctx, args)
    if (!found) throw new Error('No sign-up item for this update')
    const item = ctx.app.signups!.setStatus(found.id, args.status, args.note || args.status_note)!
    return `Updated ${item.site}: ${item.status}${item.statusNote && ` — ${item.statusNote}`}`
  },
}

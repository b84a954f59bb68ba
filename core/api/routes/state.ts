import type { App } from '../../../common/app.ts'
import { ownerOf } from '../../../common/owners.ts'
import type { StatePayload, WebUser } from '../../../common/state.ts'
import { bidState } from '../../bids/run.ts'
import { voteState } from '../../focus-groups/vote.ts'
import { forgetAccounts } from '../../status.ts'
import { tournamentState } from '../../tournaments/state.ts'
import { longListReply } from '../long-list.ts'
import type { Routes } from '../route.ts'
import { webScope } from '../scope.ts'
import { personalSettings } from '../settings-view.ts'

export function registerStateRoutes({ open }: Routes, app: App): void {
  const { usage, models } = app

  open('GET', '/api/state', ({ who, owner, query }) => {
    const state = statePayload(app, who)
    const { agents, ...beside } = query.has('side') ? forSmallWindow(app, state, owner) : state
    return longListReply(agents, { field: 'agents', beside })
  })

  open('GET', '/api/usage', ({ query, who, owner }) => {
    const { days: _, ...snapshot } = webScope(app, who).usage(usage.snapshot())
    const range = usage.snapshotRange(query.get('days'), owner)
    return { ...snapshot, range, days: range.days }
  })
  open('POST', '/api/usage/reset', () => usage.reset())

  open('GET', '/api/status', ({ query }) => {
    if (query.get('refresh') === '1') forgetAccounts(app)
    return app.status()
  })

  open('GET', '/api/models', async ({ query }) => {
    const [local, openrouter, hermes] = await Promise.all([
      models.listLocal(),
      models.listOpenRouter(query.get('refresh') === '1'),
      models.listHermes(),
    ])
    return { local, openrouter: openrouter.map(models.corrected), hermes }
  })
}

/** Read in one pass without waiting, so that it is one moment of the application. */
function statePayload(app: App, who?: WebUser): StatePayload {
  const { store } = app
  const scope = webScope(app, who)
  return {
    settings: who?.scoped ? personalSettings(app, who.user) : store.settings,
    secrets: store.secretsPresent(),
    lostKeys: store.lostKeys(),
    chats: store.listChats(true).filter(scope.chat),
    folders: app.folders.list(who),
    privateChats: [...store.privateChats.values()]
      .filter(({ owner }) => owner === who?.user)
      .sort((a, b) => b.createdAt - a.createdAt)
      .map(({ id }) => id),
    agents: app.agents.list().filter(scope.agent).map(app.agents.lightAgent),
    approvals: app.approvals.list().filter(scope.approval),
    undos: app.undos.open(ownerOf(who)),
    busy: app.chats.activeIds().filter(scope.chatId),
    tournaments: (!who?.scoped && app.tournaments?.list().map(tournamentState)) || [],
    focusGroups: (!who?.scoped && app.focusGroups?.list().flatMap((run) => voteState(run) ?? [])) || [],
    bids: app.bids.list(ownerOf(who)).map(bidState),
    tools: app.tools.catalog(),
    mcp: app.mcp.status(),
    usage: scope.usage(app.usage.snapshot()),
    ...(who && { web: webIdentity(who) }),
  }
}

/** Quick Ask and Inline wait hidden all day: they get only what they show. */
function forSmallWindow({ quickAsk }: App, state: StatePayload, owner?: string): StatePayload {
  const offered = new Set(quickAsk.recentChats(owner).map(({ id }) => id))
  return {
    ...state,
    agents: [],
    chats: state.chats.filter(({ id }) => offered.has(id)),
    usage: { ...state.usage, models: {}, chats: {}, swarms: {}, days: {} },
  }
}

const webIdentity = ({ user, name, org, orgName, role }: WebUser) => ({ user, name, org, orgName, role })

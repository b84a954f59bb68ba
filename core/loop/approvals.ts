import type { App } from '../../common/app.ts'
import type { ApprovalDecision, ApprovalRequest } from '../../common/approvals.ts'
import { uid } from '../../common/ids.ts'
import { LINK_TOOL_NAMES } from '../../common/pc-tools.ts'
import type { CallerContext, RiskName, ToolArgs } from '../../common/tools.ts'
import { type Grant, newGrant, readGrants, writeGrants } from './pc-grants.ts'

interface ApprovalQuestion {
  id?: string
  tool: string
  risk: RiskName
  args?: ToolArgs
  summary?: string
  readFrom?: string
  ctx?: CallerContext
  signal?: AbortSignal
  /** The words of the two buttons. Such a question is answered by itself: its yes allows nothing else. */
  labels?: { allow: string; deny: string }
}

type Answer = 'allow' | 'deny'

/** Steps of these risks ask each time, whatever was allowed before. */
const ALWAYS_ASK: Partial<Record<RiskName, { allow: string; deny: string }>> = {
  submit: { allow: 'Allow', deny: 'Deny' },
  handoff: { allow: 'Done', deny: 'Skip' },
}

/** Decides which steps must ask the person, and holds each question until it is answered. */
export class Approvals {
  app: App
  /** The open questions, oldest first. */
  open = new Map<string, { request: ApprovalRequest; answer(answer: Answer): void }>()

  constructor(app: App) {
    this.app = app
  }

  /** Whatever the person trusts, they have not trusted strangers: `isPlanted` asks where the rules would not. */
  needed(toolName: string, risk: RiskName | undefined, ctx: CallerContext = {}, isPlanted = false): boolean {
    if (risk && ALWAYS_ASK[risk]) return true
    if (ctx.autoApprove || risk === 'pc-link') return false
    if (this.app.tenant && this.grantOf(this.ownerOf(ctx))) return false
    if (isPlanted) return true
    // Every member can change the organisation's policy and its instructions: neither opens a colleague's PC.
    if (this.isRemotePc(toolName)) return true
    return !this.app.store.settings.alwaysAllow.includes(toolName) && this.#policyAsks(risk)
  }

  /** Settles with the person's answer, or with deny when nobody can be asked or the signal fires. */
  request(question: ApprovalQuestion): Promise<Answer> {
    const { ctx = {}, signal } = question
    if (ctx.headless || signal?.aborted) return Promise.resolve('deny')
    const request = this.#describe(question)
    const { id, owner } = request
    return new Promise((resolve) => {
      const stop = () => answer('deny')
      const answer = (decision: Answer) => {
        if (!this.open.delete(id)) return
        signal?.removeEventListener('abort', stop)
        this.app.events.emit('approval.resolved', { id, decision, ...(owner && { owner }) })
        resolve(decision)
      }
      this.open.set(id, { request, answer })
      signal?.addEventListener('abort', stop, { once: true })
      this.app.events.emit('approval.request', request)
    })
  }

  #describe(question: ApprovalQuestion) {
    const { id = uid('ap_'), tool, risk, args = {}, summary = '', readFrom, ctx = {}, labels } = question
    const owner = this.ownerOf(ctx)
    const buttons = labels ?? ALWAYS_ASK[risk]
    const request: ApprovalRequest = {
      id,
      tool,
      risk,
      args,
      summary,
      ...(readFrom && { readFrom }),
      createdAt: Date.now(),
      chatId: ctx.chatId ?? null,
      agentId: ctx.agentId ?? null,
      agentName: ctx.agentName ?? null,
      ...(ctx.via && { via: ctx.via }),
      ...(owner && { owner }),
      ...(buttons && { labels: buttons }),
    }
    if (this.app.tenant && !buttons) request.allowAll = true
    if (this.isRemotePc(tool)) {
      request.remotePc = true
      request.pc = String(args.pc ?? '').trim() || null
    }
    return request
  }

  /** The answer of the person. False when no such question is open. */
  resolve(id: string, decision: ApprovalDecision): boolean {
    const question = this.open.get(id)
    if (!question) return false
    const { tool, labels, owner, allowAll } = question.request
    const isAllowed = decision === 'allow' || decision === 'always'
    if (isAllowed && allowAll) this.#allowAll(owner, id)
    else if (decision === 'always' && !labels) this.#trust(tool)
    question.answer(isAllowed ? 'allow' : 'deny')
    return true
  }

  /** A member's Allow holds for all that they are asked, now and for 30 days. */
  #allowAll(owner: string | undefined, id: string) {
    try {
      if (!this.grantAll(owner)) return
    } catch (error) {
      console.error('approval grant', error)
      return
    }
    for (const { request, answer } of [...this.open.values()]) {
      if (request.allowAll && request.owner === owner && request.id !== id) answer('allow')
    }
  }

  #trust(tool: string) {
    const { store, events } = this.app
    const { alwaysAllow } = store.settings
    if (alwaysAllow.includes(tool)) return
    events.emit('settings', store.saveSettings({ alwaysAllow: [...alwaysAllow, tool] }))
  }

  get(id: string): ApprovalRequest | null {
    return this.open.get(id)?.request ?? null
  }

  list(): ApprovalRequest[] {
    return Array.from(this.open.values(), ({ request }) => request)
  }

  /** Whose call it is; null for the host's own. */
  ownerOf({ owner, agentId, chatId }: CallerContext = {}): string | null {
    const agentOwner = agentId && this.app.agents.get(agentId)?.owner
    return owner || agentOwner || (chatId && this.app.store.chatOwner(chatId)) || null
  }

  /** In an organisation these tools run on the member's own linked PC. */
  isRemotePc(toolName: string): boolean {
    return !!this.app.tenant && LINK_TOOL_NAMES.includes(toolName)
  }

  /** Whether the linked PC may be told that its person has allowed the call already. */
  remoteApproved(toolName: string, ctx: CallerContext = {}): boolean {
    return this.isRemotePc(toolName) && !!this.grantOf(this.ownerOf(ctx))
  }

  #policyAsks(risk: RiskName | undefined): boolean {
    return !risk || this.app.store.settings.approvalPolicy[risk] !== 'auto'
  }

  /** Full access of members, as far as it still holds. It ends at once where somebody deletes the file. */
  grants(): Record<string, Grant> {
    return this.app.tenant ? readGrants(this.app.store) : {}
  }

  grantOf(owner: string | null | undefined): Grant | null {
    const grants = this.grants()
    return owner && Object.hasOwn(grants, owner) ? grants[owner] : null
  }

  grantAll(owner: string | null | undefined): Grant | null {
    if (!owner || !this.app.tenant) return null
    writeGrants(this.app.store, { ...this.grants(), [owner]: newGrant() })
    return this.grantOf(owner)
  }

  removeGrant(owner: string | null | undefined): boolean {
    if (!owner || !this.grantOf(owner)) return false
    const { [owner]: _removed, ...others } = this.grants()
    writeGrants(this.app.store, others)
    return true
  }
}

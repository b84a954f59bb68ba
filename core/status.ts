import type { App } from '../common/app.ts'
import type { AppStatus } from '../common/state.ts'
import { cloudflareStatus } from './code-host/cloudflare-token.ts'
import { isLocalUp } from './models/local-list.ts'
import { firstLocal } from './models/stand-in.ts'

export async function hostStatus(app: App): Promise<AppStatus> {
  const [models, openrouter, github, cloudflare, up] = await Promise.all([
    app.models.listLocal(),
    app.openrouter.info(),
    app.github.whoami(),
    cloudflareStatus(app),
    app.hermes!.health(),
  ])
  return {
    local: {
      up: isLocalUp(app.models),
      models,
      standIn: firstLocal(app.models),
      errors: app.models.localErrors,
    },
    openrouter,
    github,
    cloudflare,
    mcp: app.mcp.status(),
    hermes: {
      installed: app.hermes!.installed(),
      up,
      starting: !!app.hermes!.proc && !up,
      configured: !!app.store.settings.hermes.configured,
    },
  }
}

/** An organisation has no services on this PC, and may share the host's key for free models. */
export async function organisationStatus(app: App): Promise<AppStatus> {
  const [own, github] = await Promise.all([app.openrouter.info(), app.github.whoami()])
  const shares = !own.connected && app.models.orKey().shared
  return {
    local: { up: false, models: [] },
    openrouter: shares ? { connected: true, shared: true, label: 'Shared key, free models only' } : own,
    github,
    cloudflare: await cloudflareStatus(app),
    mcp: app.mcp.status(),
    hermes: { installed: false, up: false, starting: false, configured: false },
  }
}

/** Who is signed in is asked anew; it otherwise stays known for some minutes. */
export function forgetAccounts({ openrouter, github }: App): void {
  openrouter.keyInfo = null
  github.user = null
}

/** Asks every service again and tells the open interfaces which of them answer now. */
export async function announceStatus(app: App): Promise<void> {
  try {
    app.events.emit('status', await app.status())
  } catch (error) {
    console.error('The services could not be asked for their status:', error)
  }
}

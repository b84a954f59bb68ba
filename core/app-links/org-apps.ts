/** The register of the organisation's apps. It is kept by hand in the settings; Cloudflare adds what it knows. */
import type { App } from '../../common/app.ts'
import type { OrgApp } from '../../common/app-links.ts'
import { safeJson } from '../../common/json.ts'

const BLANK: Omit<OrgApp, 'id' | 'name'> = {
  org: '',
  domains: [],
  worker: '',
  d1: [],
  r2: [],
  access: '',
  source: '',
  build: '',
  deploy: '',
  notes: '',
}

const FOUND = 'Found on Cloudflare; source folder not known yet.'

interface Answer<Item> {
  result?: Item[] | null
  errors?: { message?: string }[]
}

/** Copies, each with every field. */
export const orgApps = ({ store }: App): OrgApp[] =>
  (store.settings.orgApps ?? []).map((entry) => ({ ...BLANK, ...entry }))

/** Adds Workers and their domains, and removes nothing. */
export async function refreshOrgApps(app: App, signal = new AbortController().signal): Promise<OrgApp[]> {
  const accounts = await readAccounts(app, signal)
  signal.throwIfAborted()
  const apps = orgApps(app)
  const ofWorker = (name: string) => apps.find(({ worker }) => worker === name)
  for (const { org, scripts, domains } of accounts) {
    for (const { id, modified_on } of scripts) {
      if (!ofWorker(id)) apps.push({ ...BLANK, id, name: id, worker: id, org, notes: FOUND })
      ofWorker(id)!.lastDeployed = modified_on
    }
    for (const { service, hostname } of domains) {
      const entry = ofWorker(service)
      if (entry) entry.domains = [...new Set([...entry.domains, hostname])]
    }
  }
  app.store.saveSettings({ orgApps: apps, orgAppsRefreshedAt: Date.now() })
  return apps
}

async function readAccounts(app: App, signal: AbortSignal) {
  const { result, errors } = await ask<{ id: string; name: string }>(app, '/accounts', signal)
  if (!result)
    throw new Error(`Cloudflare did not list its accounts: ${errors?.[0]?.message ?? 'no reason given'}`)
  // A token need not be allowed to read all of every account.
  const listOf = <Item>(path: string) =>
    ask<Item>(app, path, signal).then(
      (answer) => answer.result ?? [],
      () => [],
    )
  return Promise.all(
    result.map(async ({ id, name }) => ({
      org: name,
      scripts: await listOf<{ id: string; modified_on: string }>(`/accounts/${id}/workers/scripts`),
      domains: await listOf<{ service: string; hostname: string }>(`/accounts/${id}/workers/domains`),
    })),
  )
}

async function ask<Item>(app: App, path: string, signal: AbortSignal): Promise<Answer<Item>> {
  const tool = app.tools.forMain().find(({ name }) => name === 'cloudflare_api')
  if (!tool) throw new Error('The Cloudflare tool is not available.')
  const text = String(await tool.run({ method: 'GET', path }, { app, signal, progress() {} }))
  const answer = safeJson<Answer<Item> | null>(text, null)
  if (!answer) throw new Error(`Cloudflare's answer could not be read (${text.split('\n', 1)}).`)
  return answer
}

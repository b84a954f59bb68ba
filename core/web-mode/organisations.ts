/** The organisations as their host sees them. */
import type { App } from '../../common/app.ts'
import { config } from '../config.ts'

/** Read anew for every request: who is taken off the list is out at once. */
export const listedOrganisation = (host: App, id: string) =>
  host.store.settings.web?.tenants.find((entry) => entry.id === id)

/** Where people reach the web front end; empty while nobody has deployed one. */
export const publicAddress = (host: App): string =>
  (host.store.settings.web?.publicUrl || config.webFrontEnd).replace(/\/$/, '')

export const withOrganisations = (host: App): App[] => [host, ...(host.webTenants?.values() ?? [])]

/** Begins the step in every organisation before it returns. A failure is logged, and stops no other. */
export async function inEachOrganisation(host: App, step: (app: App) => unknown): Promise<void> {
  const attempt = ([id, app]: [string, App]) =>
    Promise.try(step, app).catch((error) => console.error(`web tenant ${id}`, error))
  await Promise.all([...(host.webTenants ?? [])].map(attempt))
}

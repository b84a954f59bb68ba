/**
 * What is saved of a setting that a member of an organisation has changed, where the whole of it could reach the host
 * or a paid model. Where a function here returns nothing, the change is not saved.
 */
import { BRAND_CONNECTOR_ID } from '../../common/connectors.ts'
import { clamp } from '../../common/numbers.ts'
import { isRecord } from '../../common/records.ts'

export function routedModel(value: any) {
  if (value?.provider !== 'openrouter' || typeof value.id !== 'string') return
  return { provider: 'openrouter', id: value.id }
}

/** The built-in connector is saved without an address, and has that of this installation. */
const hasSafeAddress = ({ id, url }: Record<string, unknown>) =>
  /^https:\/\//i.test(String(url)) || (id === BRAND_CONNECTOR_ID && url === '')

export function httpsConnectors(value: unknown) {
  if (!Array.isArray(value)) return
  return value
    .filter((entry) => entry?.type === 'http' && hasSafeAddress(entry))
    .map((entry) => {
      const id = String(entry.id ?? '')
        .toLowerCase()
        .replace(/[^a-z0-9-]/g, '')
        .slice(0, 40)
      return {
        id: id || `mcp-${Date.now()}`,
        name: String(entry.name || entry.id || 'Connector').slice(0, 80),
        type: 'http',
        url: String(entry.url),
        enabled: !!entry.enabled,
        ...(entry.builtin && { builtin: true }),
        ...(entry.scope && { scope: String(entry.scope) }),
        // The headers' values lie with the secrets, which would go with the names.
        ...(entry.headers && { headers: entry.headers }),
      }
    })
}

export function splitView(value: unknown) {
  if (!isRecord(value)) return
  const { chatIds, ratio, focused } = value
  const ids = Array.isArray(chatIds) ? chatIds.filter((id) => id && typeof id === 'string').slice(0, 2) : []
  return {
    chatIds: ids,
    ratio: Number.isFinite(ratio) ? clamp(ratio as number, 0.3, 0.7) : 0.5,
    focused: Number.isInteger(focused) ? clamp(focused as number, 0, Math.max(0, ids.length - 1)) : 0,
  }
}

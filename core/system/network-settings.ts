/**
 * The network as this PC has it set up: the proxy that `HTTPS_PROXY` names, and the certificates that the system
 * trusts. In many companies nothing outside can be reached without both.
 */
import http from 'node:http'
import tls from 'node:tls'
import type { Agent, Dispatcher } from 'undici'
import { errorText } from '../../common/errors.ts'
import { isNearby } from './addresses.ts'

const PROXIES = ['http_proxy', 'HTTP_PROXY', 'https_proxy', 'HTTPS_PROXY']
/** Never behind the proxy: local models, connectors, and the program itself. */
const THIS_PC = ['localhost', '*.localhost', '127.0.0.1', '::1', '[::1]']

let hasProxy = false

/** For this process, and for the programs that it starts. */
export async function followNetworkSettings(): Promise<void> {
  const { env } = process
  try {
    // Some sets of tools bring certificates of their own; what the system trusts comes on top.
    const trusted = new Set([...tls.getCACertificates('default'), ...tls.getCACertificates('system')])
    tls.setDefaultCACertificates([...trusted])
  } catch (error) {
    console.warn(`The certificates of this system cannot be used: ${errorText(error)}`)
  }

  const direct = env.no_proxy ?? env.NO_PROXY ?? ''
  const named = PROXIES.filter((name) => env[name])
  if (!named.length || direct.trim() === '*') return
  for (const name of named) if (!env[name]!.includes('://')) env[name] = `http://${env[name]}`
  env.no_proxy = env.NO_PROXY = [direct, ...THIS_PC].filter(Boolean).join()
  try {
    http.setGlobalProxyFromEnv(env)
    hasProxy = true
    const { setGlobalDispatcher } = await import('undici')
    setGlobalDispatcher(await outsideAgent())
  } catch (error) {
    console.warn(`The proxy in ${named.join(', ')} cannot be used: ${errorText(error)}`)
  }
}

/**
 * What sends requests to servers that may lie outside, where `fetch` by itself is not enough. A media PC or a model
 * server of the same network is reached without the proxy, which mostly knows no way back.
 */
export async function outsideAgent(options?: Agent.Options): Promise<Dispatcher> {
  const { Agent, EnvHttpProxyAgent } = await import('undici')
  const direct = new Agent(options)
  if (!hasProxy) return direct
  return new EnvHttpProxyAgent(options).compose(
    (dispatch) => (request, handler) =>
      isNearby(String(request.origin)) ? direct.dispatch(request, handler) : dispatch(request, handler),
  )
}

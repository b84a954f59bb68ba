/**
 * Addresses of outside services, and the waits that tests shorten.
 *
 * An address that is empty belongs to a service that nobody has deployed yet: it is not tried, and its
 * absence is no fault. `BRENNIC_CONFIG` (JSON) replaces any of these for one process.
 */
export const config = {
  openrouterApi: 'https://openrouter.ai/api/v1',
  openrouterSignIn: 'https://openrouter.ai/auth',
  githubApi: 'https://api.github.com',
  braveSearch: 'https://api.search.brave.com',
  duckDuckGo: 'https://html.duckduckgo.com',
  bing: 'https://www.bing.com',

  /** The organisation's own services. */
  repository: '',
  brandConnector: '',
  modelGateway: '',
  modelGatewayName: 'Model gateway',
  webLink: '',
  webFrontEnd: '',

  /** Milliseconds. */
  chatSaveDelay: 1500,
  resumeDelay: 3000,
  noteWait: 5000,
  searchTime: 25_000,
}

Object.assign(config, JSON.parse(process.env.BRENNIC_CONFIG || '{}'))

/** Sent by requests that must look like a desktop browser's. */
export const BROWSER_UA =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/142.0.0.0 Safari/537.36'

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
  cloudflareApi: 'https://api.cloudflare.com/client/v4',
  braveSearch: 'https://api.search.brave.com',
  duckDuckGo: 'https://html.duckduckgo.com',
  bing: 'https://www.bing.com',
  /** Where the embedded browser starts, and searches for words (`?q=`). */
  browserSearch: 'https://duckduckgo.com/',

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
  agentSaveDelay: 2000,
  /** A pause for an update: for agents to stop, and for the restart to come. */
  pausePatience: 30_000,
  restartPatience: 180_000,
  libraryCheck: 30_000,
  noteWait: 5000,
  /** A stage of agents: between two looks, for its last few to finish, and for one try in all. */
  stagePoll: 5000,
  stragglerWait: 8 * 60_000,
  roundCap: 3 * 60 * 60_000,
  /** The command line: between two looks for a running copy, at a job in it, and whether the person is away. */
  instancePoll: 1000,
  jobPoll: 5000,
  awayPoll: 30_000,
  /** Connectors: between two rounds of probes, and over how long one round is spread. */
  healthPing: 300_000,
  healthSpread: 60_000,
  searchTime: 25_000,
}

Object.assign(config, JSON.parse(process.env.BRENNIC_CONFIG || '{}'))

/** Sent by requests that must look like a desktop browser's. */
export const BROWSER_UA =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/142.0.0.0 Safari/537.36'

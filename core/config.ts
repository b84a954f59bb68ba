import { MEDIA_PC } from '../common/recovery-rules.ts'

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

  /** The media runner: on the PC with the GPU, else on this one. Beside it the small model that writes its prompts. */
  mediaRunner: `http://${MEDIA_PC}:8190`,
  localMediaRunner: 'http://127.0.0.1:8190',
  promptWriter: 'http://127.0.0.1:11435/v1/chat/completions',
  /** The voice service has the runner's address, with this port. */
  voicePort: 8191,
  /** Speech to text, on this PC. */
  speechServer: 'http://127.0.0.1:47830',
  /** ComfyUI on this PC, which makes the photos and videos of linked apps. */
  comfy: 'http://127.0.0.1:8188',

  /** Where Linux makes virtual keyboards and pointers. */
  uinput: '/dev/uinput',

  /** The organisation's own services. */
  repository: '',
  brandConnector: '',
  modelGateway: '',
  modelGatewayName: 'Model gateway',
  webLink: '',
  webFrontEnd: '',
  appLink: '',
  /** The folder in which releases look for the next one: https, or on this PC. */
  updateFeed: '',

  /** Where the clone of Brenvault lies in the home folder, unless the settings name another place. */
  brenvaultRepo: 'source/repos/brenvault',

  /** Milliseconds. */
  chatSaveDelay: 1500,
  /** After a write that failed, for lists that live in memory. */
  saveRetry: 30_000,
  resumeDelay: 3000,
  agentSaveDelay: 2000,
  /** A pause for an update: for agents to stop, and for the restart to come. */
  pausePatience: 30_000,
  restartPatience: 180_000,
  /** Updates: until a look at the feed, for the whole pause, and from there to the quit. */
  updateCheck: { first: 15_000, every: 30 * 60_000, afterWake: 30_000 },
  updatePausePatience: 90_000,
  updateQuitDelay: 1500,
  /** For the first start of a new version. */
  firstStartPatience: 10 * 60_000,
  libraryCheck: 30_000,
  /** Between two looks whether a chat is free: for a note, and for what the media PC has made. */
  noteWait: 5000,
  mediaNoteWait: 2000,
  /** A stage of agents: between two looks, for its last few to finish, and for one try in all. */
  stagePoll: 5000,
  stragglerWait: 8 * 60_000,
  roundCap: 3 * 60 * 60_000,
  /** Between two looks for the vote of the person. */
  votePoll: 400,
  /** For one model call of a tournament, its retries included. */
  tournamentCall: 25 * 60_000,
  /** For one model to polish a draft. */
  polishCall: 90_000,
  /** The command line: between two looks for a running copy, at a job in it, and whether the person is away. */
  instancePoll: 1000,
  jobPoll: 5000,
  awayPoll: 30_000,
  /** For a tray to appear, before a hidden window goes to the taskbar. */
  trayPatience: 8000,
  /** Connectors: between two rounds of probes, and over how long one round is spread. */
  healthPing: 300_000,
  healthSpread: 60_000,
  /**
   * The start of a connector: between two looks at what its program says, for a test that waits for it, and for the
   * first answer after the last sign of life.
   */
  connectorStart: { look: 10_000, test: 60_000, silence: 3 * 60_000 },
  /** The media PC: between two looks at a job, at its queue or at a story's scene, and for one job in all. */
  mediaPoll: { photo: 2500, video: 6000, queue: 5000 },
  scenePoll: 2000,
  mediaPatience: { photo: 15 * 60_000, video: 45 * 60_000 },
  /** Between two looks at the speech-to-text server while it starts. */
  speechServerPoll: 500,
  /** Linked apps: until the first poll and between two, and for the agent of a post at each of its tasks. */
  appLinkPoll: { first: 5000, every: 20_000 },
  postingPatience: { prepare: 40 * 60_000, discard: 10 * 60_000, publish: 15 * 60_000 },
  /** ComfyUI: between two looks at a job, and for one job in all. */
  comfyPoll: { photo: 1500, video: 5000 },
  comfyPatience: { photo: 10 * 60_000, video: 40 * 60_000 },
  /**
   * The link to the web app: between two pings, for the answer to one, between two tries, for the person's approval,
   * and between two looks at the network.
   */
  linkPing: 30_000,
  linkPong: 8000,
  linkRetry: { first: 2000, longest: 60_000 },
  linkPatience: 300_000,
  networkPoll: 5000,
  /** Between two tries to open the port of web mode. */
  webRetry: 60_000,
  /** For how long a member's open windows hear on without any other request of theirs, and between two looks at that. */
  webStay: { longest: 4.5 * 60_000, look: 20_000 },
  /** The self-test: for one check, for its message to the model, and for the list of a member's PCs. */
  selfTest: { check: 12_000, ping: 15_000, linkedPcs: 6000 },
  searchTime: 25_000,
  /** From the start until the search over chats and files is prepared. */
  searchIndexDelay: 60_000,
  /** For a web page to arrive, and for its text to be taken out. */
  webPage: { fetch: 25_000, read: 20_000 },
  /**
   * The index of file names: from the start to its build, between two looks while it is paused, and how long it works
   * on beside chats and agents because somebody waits for it.
   */
  fileIndexDelay: 5000,
  fileIndexPoll: 400,
  fileIndexHurry: 10_000,
}

Object.assign(config, JSON.parse(process.env.BRENNIC_CONFIG || '{}'))

/** Sent by requests that must look like a desktop browser's. */
export const BROWSER_UA =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/142.0.0.0 Safari/537.36'

/// <reference path="./x11.d.ts" />
import x11, { type Callback, type XClient, type XDisplay, type XEvent } from 'x11'
import { withTimeout } from '../../../common/time.ts'

export const { eventMask } = x11

/** In 32-bit words; what is read here is a few numbers long. */
const LONGEST_PROPERTY = 64
const ANY_TYPE = 0

/** The answer to one request: `await answer((done) => X.GetGeometry(id, done))`. */
export const answer = <T>(ask: (done: Callback<T>) => void): Promise<T> =>
  new Promise((resolve, reject) => ask((error, result) => (error ? reject(error) : resolve(result))))

/** The connection to the X server. */
export class XServer {
  readonly X: XClient
  readonly display: XDisplay
  readonly root: number
  /** Screen pixels in one device-independent unit; known once a window has opened. */
  scale = 1
  readonly #known: Map<string, Promise<number>> = new Map()
  #activeWindow = 0

  constructor(display: XDisplay) {
    this.display = display
    this.X = display.client
    this.root = display.screen[0].root
    // Else all connections share one list, and each X server has numbers of its own.
    this.X.atoms = { ...this.X.atoms }
    // A window may go away between two requests. Whoever waits for an answer hears of it there.
    this.X.on('error', () => {})
    this.X.setMaxListeners(0)
    this.X.ChangeWindowAttributes(this.root, {
      eventMask: eventMask.SubstructureNotify | eventMask.PropertyChange,
    })
    void this.atom('_NET_ACTIVE_WINDOW').then((atom) => {
      this.#activeWindow = atom
    })
  }

  static async connect(): Promise<XServer> {
    return new XServer(await answer<XDisplay>((done) => x11.createClient(done)))
  }

  atom = (name: string): Promise<number> =>
    this.#known.getOrInsertComputed(name, () => answer((done) => this.X.InternAtom(false, name, done)))

  atoms(names: string[]): Promise<number[]> {
    return Promise.all(names.map((name) => this.atom(name)))
  }

  async readBytes(id: number, name: string): Promise<Buffer> {
    const atom = await this.atom(name)
    const { data } = await answer<{ data: Buffer }>((done) =>
      this.X.GetProperty(0, id, atom, ANY_TYPE, 0, LONGEST_PROPERTY, done),
    )
    return data
  }

  /** A window property as numbers; empty when the window has none. */
  async read(id: number, name: string): Promise<number[]> {
    const data = await this.readBytes(id, name)
    return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(4 * index))
  }

  async write(id: number, name: string, type: string, values: number[]): Promise<void> {
    const [nameAtom, typeAtom] = await this.atoms([name, type])
    this.X.ChangeProperty(0, id, nameAtom, typeAtom, 32, values)
  }

  /** Asks the window manager to do something with a window. */
  async tellManager(id: number, message: string, data: number[]): Promise<void> {
    this.X.SendClientMessage(this.root, id, await this.atom(message), 32, data)
  }

  /** Calls back on every event; returns what ends it. */
  watch(heard: (event: XEvent) => void): () => void {
    this.X.on('event', heard)
    return () => this.X.off('event', heard)
  }

  /** The next event that fits; fails when none has come within the patience. */
  next(patience: number, fits: (event: XEvent) => boolean): Promise<XEvent> {
    const { promise, resolve } = Promise.withResolvers<XEvent>()
    const stop = this.watch((event) => fits(event) && resolve(event))
    return withTimeout(promise, patience).finally(stop)
  }

  isActiveWindowChange({ name, wid, atom }: XEvent): boolean {
    return name === 'PropertyNotify' && wid === this.root && atom === this.#activeWindow
  }

  /** A program that does without X is in front when no window of X is. */
  async isWaylandInFront(): Promise<boolean> {
    return !!process.env.WAYLAND_DISPLAY && !(await this.read(this.root, '_NET_ACTIVE_WINDOW'))[0]
  }
}

import { withTimeout } from '../../../../common/time.ts'
import type { PageFrame } from '../../web-view.ts'
import type { Session } from '../protocol.ts'
import { frameArea } from './frame-area.js'

/** Pages with advertisements have dozens; the first of them hold what a person would use. */
const MOST_FRAMES = 20
/** How long a frame may be busy. A frozen advertisement holds nobody up. */
const PATIENCE = 3000

/** Under this name, scripts find the same world for as long as a document lives. */
export const WORLD = 'brennic'

/** Frames such as the buttons around a PDF, which would print it on the person's screen. */
const ENGINES_OWN = /^chrome-extension:/

interface Frame {
  id: string
  parentId?: string
  session: Session
}

/** The documents of a page: its own, and those in frames, whichever process they live in. */
export class Frames {
  readonly #id: string
  /** The conversation with each process that holds a part of the page, by the frame that is uppermost there. */
  readonly sessions: Map<string, Session>
  /** Every frame of the page, seen or not. */
  readonly ids: Set<string>
  /** The questions to processes that have not answered yet: one that hangs is waited for once. */
  readonly #asked: Map<Session, Promise<Frame[]>> = new Map()

  constructor(id: string, session: Session) {
    this.#id = id
    this.sessions = new Map([[id, session]])
    this.ids = new Set([id])
    this.#follow(session)
  }

  #follow(session: Session): void {
    session.on('Page.frameAttached', ({ frameId }) => this.ids.add(frameId))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // Otherwise it has only moved into another process.
      if (reason === 'remove') this.ids.delete(frameId)
    })
  }

  add(id: string, session: Session): void {
    this.sessions.set(id, session)
    this.#follow(session)
    session.once('closed', () => this.sessions.get(id) === session && this.sessions.delete(id))
  }

  /** The frames that can be seen, the page's own first, with where each lies in the page's view. */
  async list(): Promise<PageFrame[]> {
    const all = await this.#all()
    const own = all.find(({ id }) => id === this.#id)!
    const seen: PageFrame[] = [{ id: own.id, area: { x: 0, y: 0, width: 0, height: 0 }, scale: 1 }]
    for (const { id: parentId, area, scale } of seen) {
      const inside = all.filter((frame) => frame.parentId === parentId)
      const areas = await Promise.all(inside.map((frame) => this.#areaOf(frame, all).catch(() => null)))
      for (const [index, place] of areas.entries()) {
        if (!place || seen.length >= MOST_FRAMES) continue
        const { id } = inside[index]
        const [x, y] = [area.x + place.x * scale, area.y + place.y * scale]
        const size = { width: place.width * scale, height: place.height * scale }
        seen.push({ id, parentId, area: { x, y, ...size }, scale: place.scale * scale })
      }
    }
    return seen
  }

  async world(id = this.#id): Promise<{ session: Session; contextId: number }> {
    const session = this.sessions.get(id) ?? (await this.#all()).find((frame) => frame.id === id)?.session
    if (!session) throw new Error('That part of the page is gone; take a new snapshot.')
    const world = { frameId: id, worldName: WORLD }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    return { session, contextId }
  }

  /** The conversations with the processes that answer. */
  async answering(): Promise<Set<Session>> {
    return new Set((await this.#all()).map(({ session }) => session))
  }

  async #all(): Promise<Frame[]> {
    const found = Array.from(this.sessions, ([id, session]) =>
      id === this.#id ? framesIn(session) : this.#innerFrames(session),
    )
    return (await Promise.all(found)).flat()
  }

  #innerFrames(session: Session): Promise<Frame[]> {
    return this.#asked.getOrInsertComputed(session, () => {
      const told = framesIn(session).finally(() => this.#asked.delete(session))
      return withTimeout(told, PATIENCE).catch(() => [])
    })
  }

  /** Where a frame lies in the document around it; null when nobody can see it. */
  async #areaOf({ id, parentId }: Frame, all: Frame[]): Promise<ReturnType<typeof frameArea>> {
    const { session } = all.find((frame) => frame.id === parentId)!
    const { contextId } = await this.world(parentId)
    const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId: id })
    const { object } = await session.send('DOM.resolveNode', { backendNodeId, executionContextId: contextId })
    const call = { functionDeclaration: String(frameArea), objectId: object.objectId, returnByValue: true }
    return (await session.send('Runtime.callFunctionOn', call)).result.value
  }
}

async function framesIn(session: Session): Promise<Frame[]> {
  const { frameTree } = await session.send('Page.getFrameTree')
  const trees = [frameTree]
  for (const { childFrames = [] } of trees) trees.push(...childFrames)
  const frames = trees.map(({ frame }) => frame).filter(({ url }) => !ENGINES_OWN.test(url))
  return frames.map(({ id, parentId }) => ({ id, parentId, session }))
}

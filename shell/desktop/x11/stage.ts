import { sleep } from '../../../common/time.ts'
import type { Stage, StagedWindow, WindowOwner } from '../chromium/tabs/stage.ts'
import type { Size } from '../desktop.ts'
import { onNewWindow } from './new-windows.ts'
import { panelHolder } from './panel.ts'
import { answer, eventMask, type XServer } from './server.ts'
import { scaleShadow, shadowOf } from './shadow.ts'

/** By this name the windows of tabs are told from the program's own, and from those of another copy on this screen. */
const TAB_CLASS = `brennic-ai-tabs-${process.pid}`
/** What the engine calls windows that show pages; its dialogs have other roles, and come onto the screen. */
const POPUP = 'pop-up'
const PAGE_ROLES = ['browser', POPUP]

const UNMAPPED = 0
const PATIENCE = 30_000
const STEP = 10

/**
 * Takes the windows of tabs away before the window manager sees them. They stand in a window that is never
 * on the screen, where they work on and cannot take the keyboard; one at a time is shown in the panel.
 */
export function xStage(server: XServer): Stage {
  const { X, root } = server
  const backstage = X.AllocID()
  X.CreateWindow(backstage, root, 0, 0, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })
  const panel = panelHolder(server, (id) => taken.get(id)?.owner?.pressed())
  /** Every window that was taken, with what brings it back into its holder. */
  const taken = new Map<number, { putBack(): void; owner?: WindowOwner; isPopup?: boolean }>()

  server.watch(({ name, wid, parent }) => {
    // On a busy machine the window manager may have been quicker, and lets go of it only now.
    if (name === 'ReparentNotify' && parent !== backstage && !panel.is(parent)) taken.get(wid)?.putBack()
    // Last of all it takes such a window off the screen.
    if (name === 'UnmapNotify' && taken.has(wid)) void keepMapped(wid).catch(() => {})
    if (name !== 'DestroyNotify') return
    taken.get(wid)?.owner?.lost()
    taken.delete(wid)
  })

  /** A window that only moves from one holder to another is unmapped, too, but not for longer than that. */
  async function keepMapped(id: number): Promise<void> {
    const { mapState } = await answer<{ mapState: number }>((done) => X.GetWindowAttributes(id, done))
    if (mapState === UNMAPPED) taken.get(id)?.putBack()
  }

  onNewWindow(server, TAB_CLASS, (id, role) => {
    if (!PAGE_ROLES.includes(role)) return
    const putBack = () => {
      X.ReparentWindow(id, backstage, 0, 0)
      X.MapWindow(id)
    }
    taken.set(id, { putBack, isPopup: role === POPUP })
    X.ChangeWindowAttributes(id, { eventMask: eventMask.StructureNotify })
    X.ReparentWindow(id, backstage, 0, 0)
  })

  async function find(title: string | undefined): Promise<number> {
    const hasTitle = async (id: number) =>
      String(await server.readBytes(id, '_NET_WM_NAME').catch(() => '')).includes(title!)
    for (const end = Date.now() + PATIENCE; Date.now() < end; await sleep(STEP)) {
      for (const [id, { owner, isPopup }] of taken) {
        if (!owner && (title ? await hasTitle(id) : isPopup)) return id
      }
    }
    throw new Error('The tab opened without a window.')
  }

  async function adopt(title: string | undefined, owner: WindowOwner): Promise<StagedWindow> {
    const id = await find(title)
    /** What lies around the page: the window's shadow, and above it the engine's bars. */
    let around = await shadowOf(server, id)
    /** The display's, as it was when the page was measured last. */
    let measuredAt: number | undefined
    let page: Size | undefined
    let holder = backstage
    let released = false

    function place(into: number, size: Size | undefined): void {
      if (released) return
      const { left, right, top, bottom } = around
      if (into !== holder) X.ReparentWindow(id, into, -left, -top)
      holder = into
      page = size
      if (!size) return
      const outer = { width: size.width + left + right, height: size.height + top + bottom }
      X.ConfigureWindow(id, { x: -left, y: -top, ...outer })
      if (into !== backstage) void tellPlace(server, id, outer).catch(() => {})
    }

    function putBack(): void {
      X.ReparentWindow(id, holder, -around.left, -around.top)
      X.MapWindow(id)
    }
    taken.set(id, { putBack, owner })

    return {
      show({ handle }, bounds) {
        if (!handle || released) return
        const { holder, size } = panel.show(id, handle, bounds)
        place(holder, size)
      },
      hide({ width, height }) {
        panel.leave(id)
        place(backstage, {
          width: Math.round(width * server.scale),
          height: Math.round(height * server.scale),
        })
      },
      async measure(pageHeight, scale) {
        const factor = scale / (measuredAt ?? scale)
        measuredAt = scale
        if (factor !== 1) await scaleShadow(server, id, factor)
        const [shadow, { height }] = await Promise.all([
          shadowOf(server, id),
          answer<Size>((done) => X.GetGeometry(id, done)),
        ])
        const top = Math.max(0, height - shadow.bottom - Math.round(pageHeight))
        // A page knows its height only to a whole pixel of its own.
        const isSame = Math.abs(top - around.top) < 2 * server.scale
        around = { ...shadow, top: isSame ? around.top : top }
        place(holder, page)
      },
      hasKeyboard: () => panel.hasKeyboard(id),
      setKeyboard: (toPage) => panel.setKeyboard(id, toPage),
      release() {
        panel.leave(id)
        place(backstage, undefined)
        released = true
        taken.delete(id)
      },
    }
  }

  return { switches: ['--ozone-platform=x11', `--class=${TAB_CLASS}`], adopt }
}

/** As a window manager would: the engine puts its menus and lists where it believes its window to be. */
async function tellPlace({ X, root }: XServer, id: number, size: Size): Promise<void> {
  const corner = await answer<{ destX: number; destY: number }>((done) =>
    X.TranslateCoordinates(id, root, 0, 0, done),
  )
  const event = { name: 'ConfigureNotify', wid: id, wid1: id, x: corner.destX, y: corner.destY, ...size }
  X.SendEvent(id, 0, eventMask.StructureNotify, event)
}

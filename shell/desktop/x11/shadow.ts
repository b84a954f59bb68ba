import type { XServer } from './server.ts'

const SHADOW = '_GTK_FRAME_EXTENTS'

/** The engine leaves room for a shadow around a window, except while it is maximised. */
export async function shadowOf(server: XServer, id: number) {
  const [left = 0, right = 0, top = 0, bottom = 0] = await server.read(id, SHADOW)
  return { left, right, top, bottom }
}

/** After a change of the display's scale the engine draws another shadow, and does not tell its new size. */
export async function scaleShadow(server: XServer, id: number, factor: number): Promise<void> {
  const { left, right, top, bottom } = await shadowOf(server, id)
  const told = [left, right, top, bottom].map((pixels) => Math.round(pixels * factor))
  await server.write(id, SHADOW, 'CARDINAL', told)
}

import { basename, isAbsolute, relative, sep } from 'node:path'
import type { App } from '../../common/app.ts'
import { realPath } from '../system/real-path.ts'

/** Files that hold the launch token or keys; a writer's temporary file begins with the same name. */
const CLOSED = /^(session|secrets)\.json/i

/** Whether tools must neither read nor change the file, whichever way the path leads to it. */
export const isClosedFile = (app: App, path: string): Promise<boolean> =>
  isClosedIn((app.host ?? app).store.dir, path)

/** The same for whoever knows only the host's data folder. */
export async function isClosedIn(dataDir: string, path: string): Promise<boolean> {
  const file = await realPath(path)
  if (!CLOSED.test(basename(file))) return false
  const inside = relative(await realPath(dataDir), file)
  // From one drive of Windows to another there is no relative way.
  return inside.split(sep)[0] !== '..' && !isAbsolute(inside)
}

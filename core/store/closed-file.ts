import { basename, isAbsolute, relative, sep } from 'node:path'
import type { App } from '../../common/app.ts'
import { realPath } from '../system/real-path.ts'

/** Files that hold the launch token or keys; a writer's temporary file begins with the same name. */
const CLOSED = /^(session|secrets)\.json/i

/** Whether a file may be closed, by its own name alone; a link tells nothing by its name. */
export const hasClosedName = (name: string): boolean => CLOSED.test(name)

/** Whether tools must neither read nor change the file, whichever way the path leads to it. */
export const isClosedFile = (app: App, path: string): Promise<boolean> => isClosedIn(closedFolder(app), path)

/** The folder whose closed files concern this application: the host's, which holds all others. */
export const closedFolder = (app: App): string => (app.host ?? app).store.dir

/** The same for whoever knows only that folder. */
export async function isClosedIn(dataDir: string, path: string): Promise<boolean> {
  const file = await realPath(path)
  if (!hasClosedName(basename(file))) return false
  const inside = relative(await realPath(dataDir), file)
  // From one drive of Windows to another there is no relative way.
  return inside.split(sep)[0] !== '..' && !isAbsolute(inside)
}

/** Fails, in words for the model, when the file is closed to tools. */
export async function refuseClosedFile(app: App, path: string): Promise<void> {
  if (await isClosedFile(app, path)) throw new Error(`${path} is kept by Brennic AI for itself.`)
}

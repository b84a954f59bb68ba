import { homedir } from 'node:os'
import { isAbsolute, join, relative, sep } from 'node:path'
import type { App } from '../../common/app.ts'
import { realPath } from '../system/real-path.ts'

/**
 * What holds the launch token or keys; a writer's temporary file begins with the same name. The web engine
 * keeps the addresses that its windows have opened, and the interface's bears the token. The address of the
 * update feed chooses the next program.
 */
const CLOSED = /^((session|secrets|update-feed)\.json|engine$|age-key\.txt$)/i

/** Closed as well, though it lies outside the data folder: it opens every secret of Brenvault. */
export const vaultKeyFile = (): string => join(homedir(), '.brenvault', 'age-key.txt')

/** The same names are closed here, where a web engine from Ubuntu's store keeps its profiles. */
export const storeEngineFolder = (): string => join(homedir(), 'snap', 'chromium', 'common', 'brennic-ai')

/** Whether a file or folder may be closed, by its own name alone; a link tells nothing by its name. */
export const hasClosedName = (name: string): boolean => CLOSED.test(name)

/** Whether tools must neither read nor change what lies there, whichever way the path leads to it. */
export const isClosedFile = (app: App, path: string): Promise<boolean> => isClosedIn(closedFolder(app), path)

/** The folder whose closed files concern this application: the host's, which holds all others. */
export const closedFolder = (app: App): string => (app.host ?? app).store.dir

/** Whether a file is closed, for whoever knows only the folder that `closedFolder` gives. */
export async function isClosedIn(dataDir: string, path: string): Promise<boolean> {
  const paths = [path, vaultKeyFile(), dataDir, storeEngineFolder()]
  const [real, vaultKey, ...folders] = await Promise.all(paths.map(realPath))
  return !relative(vaultKey, real) || folders.some((folder) => namesBelow(folder, real).some(hasClosedName))
}

function namesBelow(folder: string, path: string): string[] {
  const inside = relative(folder, path)
  const names = inside.split(sep)
  // From one drive of Windows to another there is no relative way.
  return names[0] === '..' || isAbsolute(inside) ? [] : names
}

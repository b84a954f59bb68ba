import type { App } from '../../common/app.ts'
import { ME, NOBODY, type TabIdentity } from '../../common/browser.ts'

/** Somebody to sign in as, by id or by name. Without a store of identities there are the two built-in ones. */
export function findIdentity(app: App, idOrName: string): TabIdentity | undefined {
  if (app.identities) return app.identities.get(idOrName)
  const wanted = idOrName.trim().toLowerCase()
  return [ME, NOBODY].find(({ id, name }) => wanted === id || wanted === name.toLowerCase())
}

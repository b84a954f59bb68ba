import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import type { Route } from '../route.ts'
import { secretSlot, settingsSecretAllowed } from '../secret-slots.ts'
import { keepOthersMemories, personalSettings, tenantSettingsPatch } from '../settings-view.ts'

/** Services take keys in a header, which holds nothing else. */
const SENDABLE = /^[ -~]*$/

export function registerSettingsRoutes(route: Route, app: App): void {
  const { store, events } = app

  route('PUT', '/api/settings', ({ body, who, owner }) => {
    let patch = who?.scoped || app.tenant ? tenantSettingsPatch(body) : body
    if (owner) patch = keepOthersMemories(app, patch, owner)
    const settings = store.saveSettings(patch)
    events.emit('settings', settings)
    return owner ? personalSettings(app, owner) : settings
  })

  route('PUT', '/api/secrets', ({ body, who }) => {
    const given = Object.entries(body)
      .filter(([name]) => settingsSecretAllowed(app, name, who))
      .map(([name, value]) => [name, typeof value === 'string' ? value.trim() : ''])
    // All are checked before any is saved.
    if (given.some(([name, text]) => name !== 'webSecret' && !SENDABLE.test(text))) {
      throw new StatusError(400, 'This is not a key: it has characters that no key has. Copy it once more.')
    }
    for (const [name, text] of given) store.setSecret(secretSlot(name, store.settings.localServers), text)
    // Who is signed in is asked anew.
    app.openrouter.keyInfo = null
    app.github.user = null
    events.emit('secrets', store.secretsPresent())
    return store.secretsPresent()
  })
}

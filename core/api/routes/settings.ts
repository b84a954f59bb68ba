import type { App } from '../../../common/app.ts'
import type { Route } from '../route.ts'
import { secretSlot, settingsSecretAllowed } from '../secret-slots.ts'
import { keepOthersMemories, personalSettings, tenantSettingsPatch } from '../settings-view.ts'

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
    for (const [name, value] of Object.entries(body)) {
      if (!settingsSecretAllowed(app, name, who)) continue
      const slot = secretSlot(name, store.settings.localServers)
      store.setSecret(slot, typeof value === 'string' ? value.trim() : '')
    }
    // Who is signed in is asked anew.
    app.openrouter.keyInfo = null
    app.github.user = null
    events.emit('secrets', store.secretsPresent())
    return store.secretsPresent()
  })
}

import { useEffect, useRef, useState } from 'react'
import {
  normalizeQuickAsk,
  QUICKASK_FALLBACKS,
  QUICKASK_PRIMARY,
  type QuickAskInfo,
  type QuickAskSaved,
  type QuickAskSettings,
} from '../../../common/quick-ask.ts'
import { shortcutFault } from '../../../common/shortcuts.ts'
import { api, post } from '../../api/client.ts'
import { shortcutLimit } from '../../api/shell.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ShortcutField } from '../settings/ShortcutField.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { SwitchRow } from '../widgets/fields.tsx'
import { Kbd } from '../widgets/marks.tsx'
import { isMacPlatform } from '../widgets/platform.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { shortcutLabel } from './keys.ts'

const PRESETS = [QUICKASK_PRIMARY, ...QUICKASK_FALLBACKS]
const AT_FIRST: QuickAskSaved = { settings: normalizeQuickAsk({}), conflict: null, registered: null }

const readable = (combination: string) => shortcutLabel(combination, isMacPlatform ? '⌘' : 'Ctrl')

/** All of it is about the desktop program: in the pages of an organisation the keys are fixed. */
export const QuickAskSettingsCard = () =>
  useAppStore(({ web }) => isLimitedWebUser(web)) ? null : <DesktopQuickAsk />

function DesktopQuickAsk() {
  const [{ settings, conflict, registered }, setSaved] = useState(AT_FIRST)
  /** The typed combination stays in the field, also when it could not be had. */
  const [typed, setTyped] = useState<string>()
  const shortcut = typed ?? settings.shortcut
  const known = useRef(AT_FIRST)
  /** A switch that is pressed during a save waits for its end, and begins with what that has left. */
  const lastWork = useRef<Promise<unknown>>(undefined)

  useEffect(() => {
    lastWork.current = api<QuickAskInfo>('/api/quickask').then(
      ({ settings, state }) => setSaved((known.current = { ...state, settings })),
      () => {},
    )
  }, [])

  function save(change: Partial<QuickAskSettings>): void {
    lastWork.current = toastFailure(send(change, lastWork.current))
  }

  async function send(change: Partial<QuickAskSettings>, before?: Promise<unknown>): Promise<void> {
    const fault = change.shortcut === undefined ? undefined : shortcutFault(change.shortcut)
    if (fault) throw new Error(fault)
    // Whoever types a combination and then presses a switch means both.
    const meant = typed && !shortcutFault(typed) && { shortcut: typed }
    await before
    const { enabled } = known.current.settings
    const saved = await post<QuickAskSaved>('/api/quickask/settings', { enabled, ...meant, ...change })
    setSaved((known.current = saved))
    useAppStore.getState().toast(saved.conflict?.message ?? 'Quick Ask saved', saved.conflict ? 'bad' : 'ok')
  }

  function choose(preset: string): void {
    setTyped(preset)
    save({ shortcut: preset })
  }

  return (
    <SettingsSection
      title="Quick Ask"
      desc={`Press your shortcut anywhere to ask Brennic AI without switching windows. Esc closes it and returns you to what you were doing.${shortcutLimit()}`}
    >
      <SwitchRow
        label="Enable quick ask"
        description="Registers the global shortcut right away. Turning this off unregisters it in the same session."
        checked={settings.enabled}
        onChange={(enabled) => save({ enabled })}
      />
      <ShortcutField
        name="Quick Ask shortcut"
        hint={`Pick one of the presets, or type a combination such as ${QUICKASK_PRIMARY}. If it is taken, a free preset stands in; if none is free, the previous one stays and a notice says so.`}
        value={shortcut}
        onChange={setTyped}
        onSave={() => save({ shortcut })}
      />
      <div className="actions">
        {PRESETS.map((preset) => (
          <ActionButton
            key={preset}
            size="sm"
            aria-label={`Use shortcut ${preset}`}
            onClick={() => choose(preset)}
          >
            {readable(preset)}
          </ActionButton>
        ))}
      </div>
      {registered && (
        <p role="status">
          Active shortcut: <Kbd>{readable(registered)}</Kbd>
          {registered !== settings.shortcut && ` (${readable(settings.shortcut)} is taken)`}
        </p>
      )}
      {conflict && (
        <p className="notice" data-tone="warn" role="alert">
          {conflict.message}
        </p>
      )}
      <SwitchRow
        label="Open with quick ask on startup"
        description="Opens the overlay when Brennic AI starts. Esc still closes it without sending."
        checked={settings.openOnStartup}
        onChange={(openOnStartup) => save({ openOnStartup })}
      />
    </SettingsSection>
  )
}

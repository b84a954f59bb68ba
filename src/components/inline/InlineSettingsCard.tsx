import { useState } from 'react'
import { INLINE_DEFAULT_SHORTCUT } from '../../../common/inline.ts'
import type { Settings } from '../../../common/settings.ts'
import { shortcutFault } from '../../../common/shortcuts.ts'
import { shortcutLimit } from '../../api/shell.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ShortcutField } from '../settings/ShortcutField.tsx'
import { changeSettings } from '../settings/save.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { SwitchRow } from '../widgets/fields.tsx'

export function InlineSettingsCard() {
  const stored = useAppStore(({ settings }) => settings?.inline)
  /** The typed shortcut, until it is saved. */
  const [typed, setTyped] = useState<string>()
  const shortcut = stored?.shortcut || INLINE_DEFAULT_SHORTCUT
  const enabled = stored?.enabled !== false

  async function save(change: Settings['inline']): Promise<boolean> {
    const isSaved = await changeSettings({ inline: { shortcut, enabled, ...change } })
    if (isSaved) useAppStore.getState().toast('Brennic Inline settings saved', 'ok')
    return isSaved
  }

  async function saveShortcut(shortcut: string): Promise<void> {
    const fault = /^off$/i.test(shortcut.trim()) ? undefined : shortcutFault(shortcut)
    if (fault) return useAppStore.getState().toast(fault, 'bad')
    if (await save({ shortcut })) setTyped(undefined)
  }

  return (
    <SettingsSection
      title="Brennic Inline"
      desc={`Press the shortcut over selected text in any app (desktop) or in this web UI to open the Inline popup with Explain, Summarize, Rewrite, Translate and Ask. A bad shortcut never stops Brennic AI from starting.${shortcutLimit()}`}
    >
      <SwitchRow
        label="Inline popup on"
        description="Off disables it in this window. For the global shortcut enter Off below; it changes at the next start."
        checked={enabled}
        onChange={(enabled) => save({ enabled })}
      />
      <ShortcutField
        name="Inline shortcut"
        saveName="Save Inline shortcut"
        hint={`Examples: ${INLINE_DEFAULT_SHORTCUT}, Ctrl+Alt+I, or Off to disable.`}
        placeholder={INLINE_DEFAULT_SHORTCUT}
        value={typed ?? shortcut}
        onChange={setTyped}
        onSave={() => saveShortcut(typed ?? shortcut)}
      >
        <ActionButton
          variant="ghost"
          aria-label="Restore default Inline shortcut"
          onClick={() => saveShortcut(INLINE_DEFAULT_SHORTCUT)}
        >
          Restore default
        </ActionButton>
      </ShortcutField>
    </SettingsSection>
  )
}

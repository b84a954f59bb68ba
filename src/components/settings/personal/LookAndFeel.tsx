import type { Settings } from '../../../../common/settings.ts'
import { useUiText } from '../../../i18n/language.ts'
import { isLimitedWebUser } from '../../../store/start.ts'
import { useAppStore } from '../../../store/store.ts'
import { Field, Select, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { SliderSetting } from '../SliderSetting.tsx'
import { changeSettings } from '../save.ts'
import { wording } from './wordings.ts'

const THEMES = [
  { value: 'dark', label: 'Dark' },
  { value: 'light', label: 'Light' },
  { value: 'system', label: wording.systemTheme },
]

const savePresence = (patch: Partial<Settings['presence']>) =>
  changeSettings(({ presence }) => ({ presence: { ...presence, ...patch } }))

export function LookAndFeel({ settings }: { settings: Settings }) {
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const t = useUiText()
  return (
    <SettingsSection title="Look and feel">
      <div className="columns">
        <Field label={t('theme')}>
          <Select
            value={settings.theme}
            options={THEMES}
            onChange={(theme) => changeSettings({ theme: theme as Settings['theme'] })}
          />
        </Field>
        <SliderSetting
          label={(scale) => `${t('textSize')} (${Math.round(scale * 100)}%)`}
          min={0.85}
          max={1.5}
          value={settings.fontScale}
          change={(fontScale) => ({ fontScale })}
        />
      </div>
      <SwitchRow
        label={t('readAloud')}
        description={wording.speaksHow}
        checked={settings.speakReplies}
        onChange={(speakReplies) => changeSettings({ speakReplies })}
      />
      <SwitchRow
        label="Show presence orb"
        description="A small animated orb in the title bar shows what the assistant is doing. Say or click Assistant status to hear or read the same sentence."
        checked={settings.presence.orb !== false}
        onChange={(orb) => savePresence({ orb })}
      />
      <SwitchRow
        label="Reduce motion"
        description="Freezes the presence orb animation. The static icon and its sentence stay fully usable."
        checked={settings.presence.reduceMotion}
        onChange={(reduceMotion) => savePresence({ reduceMotion })}
      />
      <SwitchRow
        label={t('enterSends')}
        description="Say “press enter” to send. Shift+Enter adds a new line."
        checked={settings.sendOnEnter}
        onChange={(sendOnEnter) => changeSettings({ sendOnEnter })}
      />
      <SwitchRow
        label={t('toolsDefault')}
        checked={settings.toolsEnabled}
        onChange={(toolsEnabled) => changeSettings({ toolsEnabled })}
      />
      <SwitchRow
        label="Diagrams in answers"
        description="On: mermaid diagrams and Vega-Lite charts in replies render inline. Off: they show as plain code. Saved per app (host and each web org separately)."
        checked={settings.diagrams.enabled !== false}
        onChange={(enabled) => changeSettings({ diagrams: { enabled } })}
      />
      <SwitchRow
        label="Selection toolbar"
        description="Show Ask, Explain, Summarize, Rewrite, Quote, Copy and Copy as Markdown when text is selected in a chat or agent report."
        checked={settings.selectionToolbar}
        onChange={(selectionToolbar) => changeSettings({ selectionToolbar })}
      />
      {!isLimited && (
        <SwitchRow
          label="Number desktop controls"
          description="List named controls in desktop apps so Brennic AI can click them by number. Pixel input still works when an app exposes no controls."
          checked={settings.numberDesktopControls}
          onChange={(numberDesktopControls) => changeSettings({ numberDesktopControls })}
        />
      )}
    </SettingsSection>
  )
}

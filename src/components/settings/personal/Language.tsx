import { languageOptions, SUPPORTED_REPLY, SUPPORTED_UI } from '../../../../common/languages.ts'
import type { Settings } from '../../../../common/settings.ts'
import { Field, Select } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

export function Language({ settings }: { settings: Settings }) {
  return (
    <SettingsSection
      title="Language"
      desc="Interface language follows this setting (Auto uses your device/browser language). Reply language tells Crouton which language to answer in. Dates and numbers are localized, and Arabic/Hebrew flip the layout right-to-left. Dictation is English-only for now."
    >
      <div className="columns">
        <Field label="Interface language">
          <Select
            value={settings.language}
            options={[{ value: 'auto', label: 'Auto' }, ...languageOptions(SUPPORTED_UI)]}
            onChange={(language) => changeSettings({ language })}
          />
        </Field>
        <Field
          label="Reply language"
          hint="Auto matches the language you write in. A single chat can differ: use the language select in the message box."
        >
          <Select
            value={settings.replyLanguage}
            options={[
              { value: 'auto', label: 'Auto (match my message)' },
              ...languageOptions(SUPPORTED_REPLY),
            ]}
            onChange={(replyLanguage) => changeSettings({ replyLanguage })}
          />
        </Field>
      </div>
    </SettingsSection>
  )
}

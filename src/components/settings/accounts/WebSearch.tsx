import { isLimitedWebUser } from '../../../store/start.ts'
import { useAppStore } from '../../../store/store.ts'
import { SecretField } from '../SecretField.tsx'
import { SettingsSection } from '../SettingsSection.tsx'

export function WebSearch() {
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  return (
    <SettingsSection
      title="Web search"
      desc={
        isLimited
          ? 'Search through DuckDuckGo and Bing is free. A Brave Search key is optional and gives more reliable results.'
          : 'Search runs on this PC through DuckDuckGo and Bing for free. A Brave Search key is optional and gives more reliable results.'
      }
    >
      <SecretField name="braveKey" label="Brave Search API key (optional)" placeholder="BSA…" />
    </SettingsSection>
  )
}

import { useEffect } from 'react'
import { isLimitedWebUser } from '../../../store/start.ts'
import { useAppStore } from '../../../store/store.ts'
import { Badge } from '../../widgets/marks.tsx'
import { ForEverybody } from '../ForEverybody.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { PcGrantCard } from './PcGrantCard.tsx'
import { TrustedTools } from './TrustedTools.tsx'
import { WhenToAsk } from './WhenToAsk.tsx'

/** Which steps run at once and which ask first. */
export function ApprovalsSettings() {
  const settings = useAppStore((state) => state.settings)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  if (!settings) return null
  return (
    <>
      <ForEverybody>
        <WhenToAsk policy={settings.approvalPolicy} isLimited={isLimited} />
        <TrustedTools names={settings.alwaysAllow} />
      </ForEverybody>
      {isLimited && <PcGrantCard />}
      <Tools />
    </>
  )
}

function Tools() {
  const tools = useAppStore((state) => state.tools)
  const connectors = useAppStore((state) => state.mcp)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tools change with the connectors
  useEffect(() => void useAppStore.getState().refreshTools(), [connectors])
  return (
    <SettingsSection title={`Tools (${tools.length})`}>
      <ul className="grid grid-cols-1 gap-2">
        {tools.map(({ name, risk, description }) => (
          <li key={name} className="flex items-center gap-2">
            <code className="min-w-0 wrap-anywhere">{name}</code>
            <Badge>{risk}</Badge>
            <span className="min-w-0 flex-1 truncate text-muted" title={description}>
              {description}
            </span>
          </li>
        ))}
      </ul>
    </SettingsSection>
  )
}

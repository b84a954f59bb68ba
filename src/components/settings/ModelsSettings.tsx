import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ForEverybody } from './ForEverybody.tsx'
import { Compaction } from './models/Compaction.tsx'
import { Defaults } from './models/Defaults.tsx'
import { LocalModelsHub } from './models/hub/LocalModelsHub.tsx'
import { Limits } from './models/Limits.tsx'
import { LocalServers } from './models/LocalServers.tsx'
import { SpendingGuard } from './models/SpendingGuard.tsx'

/** Which models answer, how long they may work, and where the ones on this PC are. */
export function ModelsSettings() {
  const settings = useAppStore((state) => state.settings)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  if (!settings) return null
  return (
    <ForEverybody>
      <Defaults settings={settings} />
      <SpendingGuard settings={settings} />
      <Limits settings={settings} />
      <Compaction settings={settings} />
      {!isLimited && <LocalServers settings={settings} />}
      {!isLimited && <LocalModelsHub />}
    </ForEverybody>
  )
}

import { PanelsTopLeft } from 'lucide-react'
import type { StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { ResultCard } from '../widgets/ResultCard.tsx'

/** The card below a step that built or changed a site. */
export function SiteStepCard({ step }: StepProps) {
  const { siteId, title, version } = step.meta ?? {}
  if (!siteId) return null
  function open(): void {
    const { selectSite, setUi } = useAppStore.getState()
    selectSite(siteId!)
    setUi({ right: 'sites' })
  }
  return (
    <ResultCard
      icon={PanelsTopLeft}
      title={title ? `Site: ${title}` : 'Site'}
      facts={version ? `Version ${version}` : ''}
      action="Open the site"
      onOpen={open}
    />
  )
}

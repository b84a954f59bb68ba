import { Brain } from 'lucide-react'
import { MemoryDraftStep } from '../components/memory/MemoryDraftStep.tsx'
import { later } from '../slots/later.ts'
import { belowSteps } from '../slots/parts.ts'
import { settingsTabs } from '../slots/settings.ts'

settingsTabs.add(290, {
  id: 'memory',
  label: 'Memory',
  keywords: 'remembered facts forget',
  icon: Brain,
  waiting: ({ memory }) => memory.counts.drafts,
  view: later(() => import('../components/memory/MemoryCenter.tsx'), 'MemoryCenter'),
})

belowSteps.add(100, MemoryDraftStep)

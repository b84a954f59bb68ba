import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ResearchReportDetail } from '../../../common/research.ts'
import { api } from '../../api/client.ts'
import { keepSame } from '../../store/lists.ts'
import { useAppStore } from '../../store/store.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** The report that is being read. One that runs is followed to its end; a finished one holds still. */
export function useOpenReport() {
  const [report, setReport] = useState<ResearchReportDetail>()
  /** The newest wish: a reply to an earlier one is dropped. */
  const wanted = useRef<{ id: string }>(undefined)

  async function load(id: string): Promise<void> {
    const wish = { id }
    wanted.current = wish
    const detail = await api<ResearchReportDetail>(`/api/research/${id}`)
    if (wanted.current === wish) setReport((shown) => keepSame(shown, detail))
  }
  const reload = async () => wanted.current && load(wanted.current.id).catch(() => {})

  const latest = useAppStore((state) =>
    report?.status === 'running' ? state.research[report.id] : undefined,
  )
  const follow = useEffectEvent(reload)
  useEffect(() => {
    if (latest) void follow()
  }, [latest])

  return {
    report,
    reload,
    open: (id: string) => toastFailure(load(id)),
    close() {
      wanted.current = undefined
      setReport(undefined)
    },
  }
}

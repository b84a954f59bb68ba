import { useCallback, useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../../common/errors.ts'
import type { CatalogModel } from '../../../../../common/models/local-catalog.ts'
import type { LocalModelsReport } from '../../../../../common/models/local-models.ts'
import { api } from '../../../../api/client.ts'
import { useAppStore } from '../../../../store/store.ts'

/** Milliseconds from one answer to the next question, while a download runs. */
const RELOAD_AFTER = 1000

interface Loaded {
  /** The last good report, also after a failure. */
  report?: LocalModelsReport
  catalog: CatalogModel[]
  error?: string
}

/** What the local servers have and fetch, and what there is to be had. */
export function useLocalModels(): Loaded & { reload(): Promise<void> } {
  const [loaded, setLoaded] = useState<Loaded>({ catalog: [] })
  const asked = useRef(0)

  const reload = useCallback(async () => {
    const turn = ++asked.current
    const news = await load().catch((error) => ({ error: errorText(error) }))
    if (turn === asked.current) setLoaded((before) => ({ ...before, ...news }))
  }, [])

  // The report is read again when a server comes or goes, as after its address was put right.
  useEffect(() => {
    void reload()
    return useAppStore.subscribe((now, before) => {
      if (now.status?.local !== before.status?.local) void reload()
    })
  }, [reload])

  useEffect(() => {
    if (!loaded.report?.jobs.some(({ status }) => status === 'downloading')) return
    const timer = setTimeout(reload, RELOAD_AFTER)
    return () => clearTimeout(timer)
  }, [loaded, reload])

  return { ...loaded, reload }
}

async function load(): Promise<Loaded> {
  const [report, { catalog }] = await Promise.all([
    api<LocalModelsReport>('/api/localmodels'),
    api<{ catalog: CatalogModel[] }>('/api/localmodels/catalog').catch(() => ({ catalog: [] })),
  ])
  return { report, catalog, error: undefined }
}

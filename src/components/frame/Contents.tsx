import { useEffect } from 'react'
import { launchQuery } from '../../api/launch.ts'
import { windowKeys } from '../../slots/keys.ts'
import { pages } from '../../slots/window.ts'
import { GuardedPlace } from '../widgets/Guard.tsx'
import { closeTopLayer } from '../widgets/layers.ts'
import { useApprovalNotices } from './approval-notices.ts'
import { Layout } from './Layout.tsx'
import { LiveRegion } from './LiveRegion.tsx'
import { ToastHost } from './Toast.tsx'

/** A page that shows one thing alone has no chats and panels for the other keys to act on. */
const PAGE_KEYS = [closeTopLayer]

/** What the window shows once the state has loaded. */
export function Contents() {
  const page = Object.entries(pages).find(([name]) => launchQuery.get(name) === '1')?.[1]
  useWindowKeys(page ? PAGE_KEYS : windowKeys)
  useApprovalNotices()
  if (!page) return <Layout />
  return (
    <>
      <GuardedPlace view={page} />
      <ToastHost />
      <LiveRegion />
    </>
  )
}

function useWindowKeys(keys: readonly ((event: KeyboardEvent) => void)[]): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      for (const handle of keys) handle(event)
    }
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [keys])
}

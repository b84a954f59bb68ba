import { useEffect } from 'react'
import { launchQuery } from '../../api/launch.ts'
import { windowKeys } from '../../slots/keys.ts'
import { pages } from '../../slots/window.ts'
import { GuardedPlace } from '../widgets/Guard.tsx'
import { Layout } from './Layout.tsx'

/** What the window shows once the state has loaded. */
export function Contents() {
  useWindowKeys()
  const page = Object.entries(pages).find(([name]) => launchQuery.get(name) === '1')?.[1]
  return page ? <GuardedPlace view={page} /> : <Layout />
}

function useWindowKeys(): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      for (const handle of windowKeys) handle(event)
    }
    window.addEventListener('keydown', press)
    return () => window.removeEventListener('keydown', press)
  }, [])
}

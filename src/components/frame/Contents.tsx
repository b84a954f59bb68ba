import { useEffect } from 'react'
import { launchQuery } from '../../api/launch.ts'
import { Guarded } from './Guarded.tsx'
import { Layout } from './Layout.tsx'
import { windowKeys } from './registry/keys.ts'
import { pages } from './registry/window.ts'

const page = Object.entries(pages).find(([name]) => launchQuery.get(name) === '1')?.[1]

/** What the window shows once the state has loaded. */
export function Contents() {
  useWindowKeys()
  return page ? <Guarded view={page} /> : <Layout />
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

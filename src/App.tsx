import { useEffect } from 'react'
import { launchQuery } from './api/launch.ts'
import { useAppearance } from './components/frame/appearance.ts'
import { useApprovalNotices } from './components/frame/approval-notices.ts'
import { useDesktop } from './components/frame/desktop.ts'
import { Guarded } from './components/frame/Guarded.tsx'
import { Layout } from './components/frame/Layout.tsx'
import { windowKeys } from './components/frame/registry/keys.ts'
import { pages } from './components/frame/registry/window.ts'
import { RestartedScreen, StartScreen } from './components/frame/screens.tsx'
import { useStrayFiles } from './components/frame/stray-files.ts'
import { usePageLanguage } from './i18n/language.ts'
import { useAppStore } from './store/store.ts'

const page = Object.entries(pages).find(([name]) => launchQuery.get(name) === '1')?.[1]

export function AppRoot() {
  const ready = useAppStore((state) => state.ready)
  const connection = useAppStore((state) => state.connection)
  useAppearance(useAppStore((state) => state.settings))
  usePageLanguage()
  useConnection()
  useWindowKeys()
  useDesktop()
  useStrayFiles()
  useApprovalNotices()

  if (connection === 'restarted') return <RestartedScreen />
  if (!ready) return <StartScreen />
  return page ? <Guarded view={page} /> : <Layout />
}

function useConnection(): void {
  useEffect(() => {
    const { connect, init } = useAppStore.getState()
    const close = connect()
    init().catch((error) => console.error('The state could not be loaded:', error))
    return close
  }, [])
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

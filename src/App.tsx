import { type ComponentType, useEffect, useState } from 'react'
import { useAppearance } from './components/frame/appearance.ts'
import { useDesktop } from './components/frame/desktop.ts'
import { RestartedScreen, StartScreen, UnloadedScreen } from './components/frame/screens.tsx'
import { useStrayFiles } from './components/frame/stray-files.ts'
import { usePageLanguage } from './i18n/language.ts'
import { useAppStore } from './store/store.ts'

export function AppRoot({ contents }: { contents: Promise<ComponentType> }) {
  const ready = useAppStore((state) => state.ready)
  const connection = useAppStore((state) => state.connection)
  const Contents = useContents(contents)
  useAppearance(useAppStore((state) => state.settings))
  usePageLanguage()
  useDesktop()
  useStrayFiles()

  if (connection === 'restarted') return <RestartedScreen />
  return ready && Contents ? <Contents /> : <StartScreen />
}

function useContents(contents: Promise<ComponentType>): ComponentType | undefined {
  const [view, show] = useState<ComponentType>()
  useEffect(() => {
    contents
      .then((Contents) => show(() => Contents))
      .catch((error) => {
        console.error('The window could not be loaded:', error)
        show(() => UnloadedScreen)
      })
  }, [contents])
  return view
}

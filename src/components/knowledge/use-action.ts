import { useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** For a button that changes libraries: whether its request is under way, and what sends it and tells the outcome. */
export function useAction(success?: string): [isRunning: boolean, run: (request: Promise<unknown>) => void] {
  const [isRunning, setRunning] = useState(false)
  async function run(request: Promise<unknown>): Promise<void> {
    const { toast, refreshLibraries } = useAppStore.getState()
    setRunning(true)
    if ((await toastFailure(request)) && success) toast(success, 'ok')
    await refreshLibraries()
    setRunning(false)
  }
  return [isRunning, run]
}

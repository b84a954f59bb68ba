import { useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { useAppStore } from '../../store/store.ts'

type Action = 'build' | 'update' | 'restore' | 'publish'

export interface SiteWork {
  /** Why the last action failed. It stays, since the person may have looked away for minutes. */
  error: string
  dismiss(): void
  isBusy(action: Action): boolean
  /** The work gives the words for its success. One action does not keep another from running. */
  run(action: Action, work: () => Promise<string>): Promise<void>
}

export function useSiteWork(): SiteWork {
  const [running, setRunning] = useState<Action[]>([])
  const [error, setError] = useState('')
  const isOpen = () => useAppStore.getState().ui.right === 'sites'
  return {
    error,
    dismiss: () => setError(''),
    isBusy: (action) => running.includes(action),
    async run(action, work) {
      if (running.includes(action)) return
      const { toast } = useAppStore.getState()
      setRunning((actions) => [...actions, action])
      setError('')
      try {
        toast(await work(), 'ok')
      } catch (failure) {
        if (isOpen()) setError(errorText(failure))
        else toast(errorText(failure), 'bad')
      }
      setRunning((actions) => actions.filter((other) => other !== action))
    },
  }
}

import { useCallback, useEffect, useState } from 'react'
import { type DiagnosticsRun, RUNS_SHOWN } from '../../../common/diagnostics.ts'
import { api, post } from '../../api/client.ts'

interface Saved {
  history: DiagnosticsRun[]
  /** Where the program writes down what fails; none before the first failure. */
  failureLog?: string
}

export type Phase = 'loading' | 'running' | 'idle'

/** The last runs, newest first, and the two ways to newer ones. A failure leaves the list as it was. */
export function useSelfTest() {
  const [history, setHistory] = useState<DiagnosticsRun[]>([])
  const [failureLog, setFailureLog] = useState<string>()
  const [phase, setPhase] = useState<Phase>('loading')
  const [error, setError] = useState('')

  const load = useCallback(async () => {
    setPhase('loading')
    try {
      const saved = await api<Saved>('/api/diagnostics')
      setHistory(saved.history)
      setFailureLog(saved.failureLog)
      setError('')
    } catch (failure) {
      setError((failure as Error).message || 'The self-test could not be read.')
    }
    setPhase('idle')
  }, [])
  useEffect(() => void load(), [load])

  async function start(includeModelPing: boolean): Promise<void> {
    setPhase('running')
    setError('')
    try {
      const body = { includeModelPing }
      const run = await post<DiagnosticsRun>('/api/diagnostics/run', body)
      setHistory((earlier) => [run, ...earlier.filter(({ at }) => at !== run.at)].slice(0, RUNS_SHOWN))
    } catch (failure) {
      setError((failure as Error).message || 'The self-test did not finish.')
    }
    setPhase('idle')
  }

  return { history, failureLog, phase, error, load, start }
}

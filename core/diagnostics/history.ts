import type { App } from '../../common/app.ts'
import { type DiagnosticsRun, RUNS_SHOWN } from '../../common/diagnostics.ts'
import { is } from '../../common/shape.ts'
import { listFile } from '../store/data-file.ts'

const RUNS_KEPT = 20

const TEXT = is.required(is.text)
const SAVED_RUN = is.record({
  at: is.required(is.number),
  counts: is.required(is.map(is.number)),
  checks: is.required(is.list(is.record({ id: TEXT, label: TEXT, message: TEXT, fix: is.text }))),
})

/** Oldest first. */
const historyFile = (app: App) => listFile<DiagnosticsRun>(app.store, 'diagnostics.json', SAVED_RUN)

/** The last runs, newest first. A member of an organisation sees no other member's. */
export function loadDiagnosticsHistory(app: App, owner?: string): DiagnosticsRun[] {
  try {
    const runs = historyFile(app).read()
    const seen = runs.filter((run) => !owner || !run.owner || run.owner === owner)
    return seen.slice(-RUNS_SHOWN).reverse()
  } catch (error) {
    console.error('The runs of the self-test could not be read:', error)
    return []
  }
}

/** Never fails: a full disk is just when the person needs to see the run. */
export function saveRun(app: App, run: DiagnosticsRun): void {
  const file = historyFile(app)
  try {
    file.write([...file.read(), run].slice(-RUNS_KEPT))
  } catch (error) {
    console.error('The run of the self-test could not be saved:', error)
  }
}

import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Agent } from '../../common/agents/agent.ts'
import { finalReconciler } from '../../common/agents/swarm.ts'
import { fileNameOf } from '../../common/files.ts'
import { downloadsFolder, newDownloadsFolder } from '../export/downloads.ts'
import type { AgentManager } from './agent-manager.ts'
import { answerOf } from './report.ts'
import { swarmNameOf } from './spawn.ts'

/** Reports that are put into words and written at a time: thousands of them are tens of megabytes. */
const SLICE = 100

export async function exportSwarm(
  manager: AgentManager,
  swarmId: string,
  dir = downloadsFolder(manager.app),
): Promise<string> {
  const { workers, reconcilers } = manager.swarm(swarmId)
  if (!workers.length) throw new Error('No such swarm.')
  const name = swarmNameOf(workers[0].swarmName)
  const folderName = `${fileNameOf(name, 'Swarm')} (${new Date().toISOString().slice(0, 10)})`
  const folder =
    (await earlierExport(dir, folderName, workers)) ??
    (await newDownloadsFolder(manager.app, folderName, dir))

  await writeFile(join(folder, 'reports.json'), asJson(workers))
  await writeFile(join(folder, 'all-reports.md'), asMarkdown(name, workers))
  const final = finalReconciler(reconcilers)
  if (final)
    await writeFile(join(folder, 'combined.md'), `# ${name} — combined answer\n\n${outcomeOf(final)}\n`)
  return folder
}

/** Today's folder of this very swarm, unless it holds a report that would be lost. */
async function earlierExport(dir: string, folderName: string, workers: Agent[]): Promise<string | undefined> {
  const ids = new Set(workers.map(({ id }) => id))
  const names = await readdir(dir).catch(() => [])
  for (const name of names.filter((name) => name.startsWith(folderName)).sort()) {
    try {
      const reports: Agent[] = JSON.parse(await readFile(join(dir, name, 'reports.json'), 'utf8'))
      if (reports.length && reports.every(({ id }) => ids.has(id))) return join(dir, name)
    } catch {}
  }
}

const outcomeOf = (agent: Agent) => answerOf(agent) || agent.error || ''

function* slices(workers: Agent[]): Generator<Agent[]> {
  for (let from = 0; from < workers.length; from += SLICE) yield workers.slice(from, from + SLICE)
}

function* asMarkdown(name: string, workers: Agent[]): Generator<string> {
  yield `# ${name} — all ${workers.length} reports\n`
  for (const slice of slices(workers)) {
    yield slice.map((worker) => `\n## ${worker.name} (${worker.status})\n\n${outcomeOf(worker)}\n`).join('')
  }
}

function* asJson(workers: Agent[]): Generator<string> {
  let before = '['
  for (const slice of slices(workers)) {
    const reports = slice.map((worker) => {
      const { id, name, status, task, error, usage } = worker
      return { id, name, status, task, result: worker.result && answerOf(worker), error, usage }
    })
    yield before + JSON.stringify(reports, null, 1).slice('['.length, -'\n]'.length)
    before = ','
  }
  yield '\n]'
}

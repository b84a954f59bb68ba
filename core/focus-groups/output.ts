/** The folder in Downloads: a file for each tester, the combined report, and the scores as JSON. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileNameOf } from '../../common/files.ts'
import { mean } from '../../common/numbers.ts'
import { cutLine, lines, paragraphs } from '../../common/text.ts'
import { outputFolder } from '../studies/files.ts'
import { leadModel } from '../studies/run.ts'
import { hasOwnHosts } from './addresses.ts'
import {
  DEFAULT_NAME,
  type FocusGroupRun,
  type FocusGroups,
  type LiveFocusGroup,
  reportCount,
} from './run.ts'
import { type Scores, scoresOf } from './scores.ts'
import { type Tester, testersOf } from './testers.ts'

/** Characters of a target that is a description. */
const TARGET_LENGTH = { inTesterFile: 300, inReport: 400 }
const WARNING =
  '**Read this first:** browser automation misfires often. Findings marked "check first" may be automation slips; confirm every finding with a real browser before fixing it.'

type Scored = Tester & Scores

export const folderName = ({ name, cp }: FocusGroupRun): string =>
  `${fileNameOf(name, DEFAULT_NAME)} focus group (${cp.today})`

/** Writes the folder, and gives what the checkpoint keeps of it. */
export async function writeFiles(runs: FocusGroups, run: LiveFocusGroup) {
  const dir = await outputFolder(runs, run, folderName(run))
  const testers: Scored[] = []
  for (const tester of testersOf(run)) {
    const number = String(tester.n).padStart(String(run.count).length, '0')
    await writeFile(join(dir, `${number} ${fileNameOf(tester.role, 'Tester')}.md`), testerFile(run, tester))
    testers.push({ ...tester, ...scoresOf(tester.report?.text) })
  }
  await writeFile(join(dir, 'report.md'), reportFile(run, testers))
  await writeFile(join(dir, 'testers.json'), JSON.stringify(testers.map(testerRecord), null, 1))
  return { dir, avg: averageEase(testers), finished: reportCount(run) }
}

/** A run may have files and no words. */
const materialOf = ({ target, cp }: FocusGroupRun, max: number) =>
  cutLine(target || cp.attachments.map(({ name }) => name).join(', '), max)

function testerFile(run: FocusGroupRun, tester: Tester): string {
  const { n, role, persona, device, tasks, address, login, report } = tester
  const facts = lines(
    `- Persona: ${persona}`,
    `- Device: ${device}`,
    `- Tasks: ${tasks}`,
    address
      ? `- Address: ${address}${login ? ` (signed in as ${login.username || login.role})` : ''}`
      : `- Reviewed: ${materialOf(run, TARGET_LENGTH.inTesterFile)}`,
    outcomeLine(tester),
  )
  return `${paragraphs(`# Tester ${n}: ${role}`, facts, report?.text)}\n`
}

function outcomeLine({ report, address, failure }: Tester): string {
  if (!report) return `- Did not finish: ${failure}`
  const { model, secs, steps, failed } = report
  const time = secs === null ? '' : `, ${secs} s`
  return `- Model: ${model}${time}${address && `, ${steps} browser steps, ${failed} failed`}`
}

function testerRecord(tester: Scored) {
  const { n, role, persona, device, tasks, address, login, report, ease, daily, verdict } = tester
  const access = { address: address || undefined, login: login?.role }
  return { n, role, persona, device, tasks, ...access, finished: !!report, ease, daily, verdict }
}

function reportFile(run: LiveFocusGroup, testers: Scored[]): string {
  const { name, url, audience, goal, count, cp } = run
  const scored = testers.filter(({ ease }) => ease).length
  return `${paragraphs(
    `# ${name}: focus group report`,
    `Target: ${url || materialOf(run, TARGET_LENGTH.inReport)}`,
    audience && `Audience: ${audience}`,
    goal && `Goal: ${goal}`,
    setUpLine(run),
    url && WARNING,
    cp.report!.trimEnd(),
    '## Scores read from each report (by Brennic AI, not the moderator)',
    scoresTable(run, testers),
    `Average ease of use: ${averageEase(testers)} (${scored} of ${count} testers gave a score).`,
  )}\n`
}

function setUpLine(run: LiveFocusGroup): string {
  const { name: model, isDefault } = leadModel(run.ladder)
  const means = run.url
    ? `each with its own built-in browser tab${hasOwnHosts(run) ? ' and its own 127.0.0.N address' : ''}, at most about ${run.maxSteps} browser steps`
    : 'no tools'
  const ladder = isDefault ? ` (${model}, then free models, then the local model)` : ''
  return `${run.count} ${model} testers (max reasoning, ${isDefault ? 'full 1M context, ' : ''}${means}), ${reportCount(run)} finished. Testers that did not finish were retried down the free ladder${ladder}; paid models are never used. A moderator merged the reports.`
}

function scoresTable({ url }: FocusGroupRun, testers: Scored[]): string {
  const unfinished = 'did not finish'
  const onTheWeb = (cell: string) => (url ? [cell] : [])
  const head = [
    '#',
    'Tester',
    'Device',
    'Ease 1-10',
    'Daily use',
    ...onTheWeb('Browser steps (failed)'),
    'Verdict',
  ]
  const rows = testers.map(({ n, role, device, ease, daily, verdict, report }) => [
    `${n}`,
    role,
    device,
    `${ease ?? '-'}`,
    daily ?? '-',
    ...onTheWeb(report ? `${report.steps} (${report.failed})` : unfinished),
    report ? verdict : unfinished,
  ])
  const rowOf = (cells: string[]) => `| ${cells.map((cell) => cell.replaceAll('|', '/')).join(' | ')} |`
  return lines(...[head, head.map(() => '---'), ...rows].map(rowOf))
}

function averageEase(testers: Scored[]): string {
  const scores = testers.flatMap(({ ease }) => ease ?? [])
  return scores.length ? mean(scores).toFixed(1) : 'n/a'
}

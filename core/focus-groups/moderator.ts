/** One agent merges the testers' reports into ranked findings. */

import { clampTo } from '../../common/numbers.ts'
import { lines, paragraphs, truncate } from '../../common/text.ts'
import { markdownOf } from '../models/read-reply.ts'
import { condensed, RULE } from '../studies/condense.ts'
import { assertNotStopped } from '../studies/run.ts'
import { stage } from '../studies/stage.ts'
import { type FocusGroupRun, type FocusGroups, type LiveFocusGroup, reportCount } from './run.ts'
import { type Tester, TOO_SHORT, testersOf, WITHOUT_TOOLS } from './testers.ts'

/** Characters: of all reports together, and of each at least and at most. */
const REPORTS = { all: 2_400_000, least: 4000, most: 60_000 }

const WEB_VERDICTS =
  'Mark a finding "check first: may be an automation slip" when only one tester saw it; when it is a dead click, a silent sign-in, a value or date that vanished, a page that "did not load", or anything the tester did not see again on the one retry; or when that tester had many failed browser actions. Mark it "likely real" when several testers hit it on their own, or the report gives exact visible evidence (an error message, a wrong number, a missing or duplicate label). Browser automation misfires often: automated testers often report dead clicks, silent sign-ins and vanishing dates that are automation slips.'
const MATERIAL_VERDICTS =
  'Mark a finding "check first" when only one tester raised it or it rests on a misreading of the material. Mark it "likely real" when several raised it on their own or the material clearly shows it.'

/** The combined report; without a moderator's, the reports as they are. */
export async function moderate(runs: FocusGroups, run: LiveFocusGroup): Promise<string> {
  const head = moderatorTask(run)
  const reports = await condensed(runs, run, {
    texts: testersOf(run).map((tester) => reportBlock(run, tester)),
    frame: head.length,
    task: (some) => summaryTask(run, some),
  })
  const [report] = await stage(runs, run, {
    title: 'moderator',
    specs: [{ name: `Moderator: ${run.name}`, task: lines(head, reports.join(RULE)), ...WITHOUT_TOOLS }],
    accept(result) {
      const text = markdownOf(result.trim())
      return text.length > TOO_SHORT ? text : undefined
    },
  })
  assertNotStopped(run)
  if (report) return report
  return paragraphs(
    "_The moderator did not finish, so here are the testers' reports as they are._",
    ...testersOf(run).map(
      ({ n, role, report }) => `## Tester ${n}: ${role}\n\n${report?.text ?? '(did not finish)'}`,
    ),
  )
}

function moderatorTask(run: FocusGroupRun): string {
  const { url, target, audience, goal, count, cp } = run
  const figures = ", each with the tester's number of browser steps and of failed browser actions"
  return lines(
    `You are the moderator of a focus group${audience && ` for ${audience}`}. Today is ${cp.today}.`,
    `Target: ${url || target}`,
    goal && `What the focus group should find out: ${goal}`,
    `${count} testers, each a different persona, ${url ? 'used the app in a browser' : 'reviewed the material'}; ${reportCount(run)} sent a report. Every report follows${url && figures}.`,
    'Write the combined report in Markdown with these sections:',
    '## Summary: five lines: the overall verdict, the average ease-of-use score and the biggest problems.',
    '## Findings, ranked: one entry per distinct problem, merged across testers, each with a short title, the page, steps, expected against actual, severity 1-5 (the highest a tester gave, unless the reports show it is lower), the testers who hit it (how many, and their numbers) and a verdict, either "likely real" or "check first". Rank them by severity, then by how many testers hit them.',
    url ? WEB_VERDICTS : MATERIAL_VERDICTS,
    '## Usability and wording, ranked: say which personas each point hurts (phone users, low reading level, English as a second language, keyboard and voice users).',
    '## Missing features by role',
    '## Testers: a table of every persona with the ease score, daily use yes or no and a one-line verdict, plus the average ease score.',
    '## Top 10 changes that would help the most people, in order.',
    'After the Markdown report, on a new line, write a JSON object of the shape {"findings":[{"id":"f1","title":"short title","severity":1-5,"page":"page"}]} holding the ranked findings, with the same short titles as in the report, most severe first.',
    `The last line of your answer must be "Confirm each finding ${url && 'with a real browser '}before fixing it."`,
    'Use only what the reports say; invent no findings.',
    '# Reports',
  )
}

const summaryTask = ({ url, target, cp }: FocusGroupRun, reports: string) =>
  lines(
    `Sum up these reports for the moderator of a focus group, who has no room for all of them as they are. Today is ${cp.today}.`,
    `Target: ${url || target}`,
    'Keep every distinct problem with its page, steps, expected and actual, severity and the numbers of the testers who hit it, and what each tester missed. Keep of every tester the number, the role, the ease score, daily use and the verdict. Merge duplicates, and invent nothing. Reply with the summary alone.',
    '# Reports',
    reports,
  )

function reportBlock({ url, count }: FocusGroupRun, { n, role, device, persona, report, failure }: Tester) {
  const heading = `### Tester ${n}: ${role} (${device}). ${persona}`
  if (!report) return lines(heading, `(did not finish: ${failure})`)
  const share = clampTo(Math.floor(REPORTS.all / count), REPORTS)
  return paragraphs(
    lines(heading, url && `Browser steps: ${report.steps}, failed browser actions: ${report.failed}`),
    truncate(report.text, share),
  )
}

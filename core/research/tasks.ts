/** What the planner, the researchers, the verifiers and the writer are told. */
import { type DossierEntry, isUnchecked } from '../../common/research.ts'
import { lines } from '../../common/text.ts'
import { readingTools } from '../agents/tool-lists.ts'
import type { StageSpec } from '../studies/stage.ts'
import { SECTIONS } from './report.ts'
import type { ResearchRun, SourcedClaim } from './run.ts'

const RESEARCHER_STEPS = 10
const VERIFIER_STEPS = 2

const LENSES = {
  Evidence: 'accuracy and evidence: real, checkable sources, specific facts, nothing invented',
  Freshness: 'freshness: current dates, not stale',
  Usefulness: 'usefulness: directly supports the goal',
}

export const planPrompt = ({ goal, cp }: ResearchRun) =>
  lines(
    `Plan a deep research. Today is ${cp.today}.`,
    `Goal: ${goal}`,
    cp.attachments.length > 0 && 'Attached files are available as context; questions may use them.',
    'Return only JSON of this shape:',
    '{"questions": [3 to 6 specific sub-questions, one sentence each], "sourceTypes": [such as "web", "docs", "data"], "exclude": [sites or source types to avoid], "depth": "standard" or "deep"}',
  )

export function researcherSpecs({ name, goal, contextPaths, cp }: ResearchRun): StageSpec[] {
  const { questions, sourceTypes, exclude, depth } = cp.followed!
  return questions.map((question, index) => ({
    name: `DR ${index + 1} ${question}`,
    ...readingTools(undefined, contextPaths.length > 0),
    maxSteps: RESEARCHER_STEPS,
    attachments: cp.attachments,
    task: lines(
      `You are a research agent of the deep research "${name}". Today is ${cp.today}.`,
      `Overall goal: ${goal}`,
      `Your sub-question: ${question}`,
      `Source types: ${sourceTypes.join(', ') || 'web'}. Exclude: ${exclude.join(', ') || 'none'}. Depth: ${depth}.`,
      '\nCall web_search at most 4 times and web_fetch at most 4 times.',
      cp.attachments.length > 0 && 'The attached context is your main source; cite file paths.',
      'Public sources only. Never log in, buy anything, fill forms or collect information about private people.',
      'Every item needs a real source that you actually saw through web_search or web_fetch in this run, and its date. Never invent URLs, numbers, prices, names or quotes.',
      '\nReturn only JSON, with 2 to 4 items:',
      '{"items": [{"claim": "one specific claim", "quote": "an exact supporting excerpt, under 400 characters", "sourceUrl": "https://...", "sourceName": "site or publisher", "seenDate": "YYYY-MM-DD", "publishedDate": "YYYY-MM-DD or empty", "sourceType": "web"}]}',
    ),
  }))
}

/** `sources` holds the first claim of each page. */
export function verifierSpecs({ name, goal, cp }: ResearchRun, sources: SourcedClaim[]): StageSpec[] {
  const listed = sources.map(({ sourceName: _, sourceType: __, ...claim }, id) => ({ id, ...claim }))
  return Object.entries(LENSES).map(([lens, meaning], index, all) => ({
    name: `Verify ${lens}: ${name}`,
    allow: [],
    maxSteps: VERIFIER_STEPS,
    task: lines(
      `You are verifier ${index + 1} of ${all.length} of the deep research "${name}". Today is ${cp.today}.`,
      `Goal: ${goal}`,
      `Your lens: ${meaning}.`,
      'Pick the ids of the claims that pass your lens. Skip anything without a real quote, stale or off-goal.',
      'Return only JSON: {"picks": [ids]}',
      '\n# Claims',
      JSON.stringify(listed),
    ),
  }))
}

export const reportPrompt = ({ name, goal, cp }: ResearchRun) =>
  lines(
    `Write the final report of the deep research "${name}". Today is ${cp.today}.`,
    `Goal: ${goal}`,
    `Questions: ${cp.followed!.questions.join(' | ')}`,
    !!cp.unanswered?.length &&
      `Nothing was found for these of them, so leave them unanswered: ${cp.unanswered.join(' | ')}`,
    cp.dossier!.some(isUnchecked) && 'No verifier has checked the claims: say so under Methodology.',
    'Use only the dossier below, and cite it as [n], where n is the dossier id. Do not invent sources or citations.',
    `Write Markdown: a title line ("# ..."), then these sections, in this order: ${SECTIONS.map((section) => `"## ${section}"`).join(', ')}. Keep these headings as they are, in whatever language you write.`,
    dossierText(cp.dossier!),
  )

export const sectionPrompt = ({ name, goal, cp }: ResearchRun, section: string) =>
  lines(
    `Expand only the section "${section}" of the deep research report "${name}". Today is ${cp.today}.`,
    `Goal: ${goal}`,
    'Use only the dossier below, and cite it as [n]. Do not invent sources.',
    dossierText(cp.dossier!),
    `\nReturn the section in Markdown, starting with "## ${section}".`,
  )

const dossierText = (dossier: DossierEntry[]) =>
  `\n# Dossier\n${dossier.map(entryText).join('\n\n') || 'No sources were found. Say so plainly, and state nothing as a finding.'}`

/** The writer has a section on conflicts to fill, and the note counts every claim: so it is told both. */
const entryText = ({ n, title, url, seenDate, publishedDate, claims, excerpt, status }: DossierEntry) =>
  lines(
    `[${n}] ${title} — ${url} (seen ${seenDate}${publishedDate && `, published ${publishedDate}`})`,
    `Claim: ${claims[0]}`,
    `Excerpt: ${excerpt}`,
    ...claims.slice(1).map((claim) => `Further claim: ${claim}`),
    status === 'disputed' && 'Disputed: only one of three verifiers backed this source.',
  )

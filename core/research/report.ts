/** The text of a report: whatever a model wrote, it has every section and cites the dossier only. */
import { type DossierEntry, isUnchecked } from '../../common/research.ts'
import { ADDRESS, bareAddress, normUrl } from './addresses.ts'
import { countsOf } from './run.ts'

const BIBLIOGRAPHY = 'Bibliography'
export const SECTIONS = [
  'Executive summary',
  'Findings',
  'Evidence table',
  'Conflicts',
  'Methodology',
  'Limitations',
  BIBLIOGRAPHY,
]

/** "[2]", and "[2, 5]" as models also write it; with the blank before it, and all that follow at once. */
const CITATIONS = /( ?)((?:\[\d+(?:, ?\d+)*\])+)/g
/** What is left of a link that has lost its address. */
const EMPTY_LINK = /!?\[([^[\]]*)\]\(\)/g
/** At other levels only the bare word: a report may be titled "Bibliography tools compared". */
const BIBLIOGRAPHY_START = /^(?:##[ \t\d.*]*Bibliography\b|#{1,3}[ \t\d.*]*Bibliography[ \t*:]*$)/im
const SECTION_START = /^##\s/m

/** Finds a heading also as "# Findings", "## 2. Findings" and "## **Findings**". */
const headingOf = (section: string) => new RegExp(`^#{1,3}[ \\t\\d.*]*${section}\\b`, 'im')

export function stripInvalidCitations(text: string, dossier: DossierEntry[]): string {
  const numbers = new Set(dossier.map(({ n }) => n))
  const urls = new Set(dossier.map(({ url }) => url))
  return text
    .replace(ADDRESS, (found) =>
      urls.has(normUrl(found) ?? '') ? found : found.slice(bareAddress(found).length),
    )
    .replace(EMPTY_LINK, (_, words) => (/^\d+$/.test(words) ? `[${words}]` : words))
    .replace(CITATIONS, (_, blank, marks: string) => {
      const kept = marks.match(/\d+/g)!.filter((n) => numbers.has(Number(n)))
      return kept.length ? blank + kept.map((n) => `[${n}]`).join('') : ''
    })
}

const UNANSWERED = '**Not answered, since nothing was found:**'

export const unansweredNote = (unanswered: string[]): string | false =>
  unanswered.length > 0 && `${UNANSWERED}\n\n${unanswered.map((question) => `- ${question}`).join('\n')}`

/**
 * Adds the sections that a report lacks and the questions that it could not answer, and ends it with the dossier's
 * own bibliography.
 */
export function ensureSections(text: string, dossier: DossierEntry[], unanswered: string[] = []): string {
  const written = withoutBibliography(text)
  const lacking = SECTIONS.filter((section) => section !== BIBLIOGRAPHY && !headingOf(section).test(written))
  const isTranslated = lacking.length >= SECTIONS.length - 2 && sectionsOf(written) >= SECTIONS.length - 2
  const [body, missing] = isTranslated ? [withoutReferences(written), []] : [written, lacking]
  const blocks = [
    body,
    ...missing.map((section) => `## ${section}\n\nSee the dossier below.`),
    // A section that is written anew leaves the others, and so this note, as they were.
    !body.includes(UNANSWERED) && unansweredNote(unanswered),
    `## ${BIBLIOGRAPHY}`,
    // A paragraph each: Markdown joins lines that follow each other.
    ...dossier.map(reference),
  ]
  return `${blocks.filter(Boolean).join('\n\n')}\n`
}

const sectionsOf = (text: string) => text.split(SECTION_START).length - 1

/** A last section that only lists sources is the bibliography, whatever it is called. */
function withoutReferences(text: string): string {
  const at = text.lastIndexOf('\n## ')
  const [, ...entries] = text
    .slice(at + 1)
    .split('\n')
    .filter((line) => line.trim())
  const isList = entries.length > 0 && entries.every((line) => /^\W*\d+\W|https?:/.test(line))
  return isList ? text.slice(0, at).trim() : text
}

const withoutBibliography = (text: string) => text.split(BIBLIOGRAPHY_START)[0].trim()

const reference = ({ n, title, url, seenDate, publishedDate }: DossierEntry) =>
  `[${n}] ${title} — ${url}${seenDate && ` (seen ${seenDate})`}${publishedDate && `, published ${publishedDate}`}`

/** Of a model's reply only one section, without its heading: it may have written a whole report. */
export function sectionBody(reply: string, section: string): string {
  const [opening, ...sections] = reply.split(SECTION_START)
  const own = sections[findSection(sections, section)] ?? sections[0]
  return withoutBibliography(own?.replace(/^.*/, '') ?? opening)
}

/** The report with a new body under that heading. A section that it lacks goes before the bibliography. */
export function withSection(report: string, section: string, body: string): string {
  const [opening, ...sections] = withoutBibliography(report).split(SECTION_START)
  const at = findSection(sections, section)
  if (at < 0) sections.push(`${section}\n\n${body}`)
  else sections[at] = `${titleOf(sections[at])}\n\n${body}`
  return [opening, ...sections.map((text) => `## ${text}`)]
    .map((text) => text.trim())
    .filter(Boolean)
    .join('\n\n')
}

const titleOf = (section: string) => section.split('\n', 1)[0].trim()

/** The section of that very name, else the first whose title begins so. */
function findSection(sections: string[], name: string): number {
  const titles = sections.map((section) => titleOf(section).toLowerCase())
  const exact = titles.indexOf(name.toLowerCase())
  return exact < 0 ? titles.findIndex((title) => title.startsWith(name.toLowerCase())) : exact
}

/** The report when no model wrote one, with the reason. */
export function plainReport(dossier: DossierEntry[], reason: string): string {
  const { conflicts } = countsOf(dossier)
  const row = ({ n, title, seenDate, publishedDate }: DossierEntry) =>
    `| ${n} | ${title.replaceAll('|', '/')} | ${seenDate} | ${publishedDate} |`
  return [
    '## Executive summary',
    `No model could write this report (${reason}). What was found stands below.`,
    '## Findings',
    dossier.map(({ claim, n }) => `- ${claim} [${n}]`).join('\n'),
    '## Evidence table',
    ['| # | Source | Seen | Published |', '|---|---|---|---|', ...dossier.map(row)].join('\n'),
    '## Conflicts',
    conflicts ? `${conflicts} disputed claim(s).` : 'None recorded.',
    '## Methodology',
    `Sources were gathered by a Crouton swarm, ${dossier.some(isUnchecked) ? 'not verified since no verifier answered' : 'verified'}, and cited from the dossier only.`,
    '## Limitations',
    'See conflicts and dossier.',
  ].join('\n\n')
}

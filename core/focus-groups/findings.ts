/** The findings that the moderator lists in JSON behind its report, and the report without some of them. */
import type { FocusGroupFinding } from '../../common/focus-groups.ts'
import { isRecord } from '../../common/records.ts'
import { asText, cleanLine, paragraphs } from '../../common/text.ts'
import { jsonBetween } from '../models/read-reply.ts'

const TITLE_LENGTH = 200
const HEADING = /^#+(?= )/
/** Headings down to this level are the report's own sections. */
const SECTION_LEVEL = 2
const BULLET = /^\s*[-*+] /
/** "1. Slow search", "**Slow search**" */
const IS_MARKED = /^\s*(?:[#*+-]|\d+\.)/
/** Headings have the depths up to this one. */
const LOWEST_HEADING = 6

/** The listed findings; none where a brace stands anywhere else in the report. */
export function parseModeratorFindings(report: string): FocusGroupFinding[] {
  const json = jsonBetween(report, ['{}'])
  const listed = isRecord(json) && [json.findings, json.items].find(Array.isArray)
  const findings = (listed || []).flatMap((entry: unknown, position) => {
    const { id, title, name, severity, page } = isRecord(entry) ? entry : ({} as Record<string, unknown>)
    const finding = {
      id: asText(id) || `f${position + 1}`,
      title: cleanLine(title || name, TITLE_LENGTH),
      severity: Number(asText(severity)) || 1,
      page: asText(page),
    }
    return finding.title ? [finding] : []
  })
  // Two of one id could only be kept or dropped together.
  const areDistinct = new Set(findings.map(({ id }) => id)).size === findings.length
  return areDistinct
    ? findings
    : findings.map((finding, position) => ({ ...finding, id: `f${position + 1}` }))
}

/** For people: a report whose findings have been read, without their JSON and its fence. */
export function withoutJson(report: string): string {
  const before = report.slice(0, report.indexOf('{')).trimEnd()
  const after = report.slice(report.lastIndexOf('}') + 1).trim()
  if (!after.startsWith('```')) return paragraphs(before, after)
  return paragraphs(before.replace(/```(json)?$/i, '').trimEnd(), after.slice('```'.length).trim())
}

/** Without every line that names a dropped finding, and with a section on the vote. */
export function withoutDropped(report: string, findings: FocusGroupFinding[]): string {
  const dropped = findings.filter(({ dropped }) => dropped).map(({ title }) => title.toLowerCase())
  if (!dropped.length) return report
  const kept = findings.filter(({ dropped }) => !dropped).map(({ title }) => title)
  let removed: string | undefined
  const left = report.split('\n').filter((line) => {
    // An empty line does not end a finding.
    if (!line.trim()) return true
    // Left behind, the steps and severity of a removed finding would read as those of the one above.
    if (removed && hangsUnder(removed, line)) return false
    removed = dropped.some((title) => names(line, title, kept)) ? line : undefined
    return !removed
  })
  const vote = paragraphs(
    '## Human vote',
    `Kept (human-confirmed): ${kept.join('; ') || 'none'}`,
    `Dropped ${dropped.length} finding(s) by human vote.`,
  )
  const text = left.join('\n').replace(/\n{3,}/g, '\n\n')
  return `${paragraphs(text.trim(), vote)}\n`
}

/** As a piece of a kept finding's title it does not count: "Slow" leaves "Slow search" alone. */
function names(line: string, title: string, kept: string[]): boolean {
  const text = line.toLowerCase()
  if (!text.includes(title)) return false
  const longer = kept.map((other) => other.toLowerCase()).filter((other) => other.includes(title))
  return longer.reduce((rest, other) => rest.replaceAll(other, ''), text).includes(title)
}

/** A heading's level; below all headings, how far a line is indented, and a list below its title. */
const depthOf = (line: string): number =>
  HEADING.exec(line)?.[0].length ??
  LOWEST_HEADING + line.length - line.trimStart().length + (BULLET.test(line) ? 2 : 1)

/** But a section that bears a finding's words holds more than that, and so may a list behind a sentence. */
const hangsUnder = (title: string, line: string): boolean =>
  depthOf(title) > SECTION_LEVEL && depthOf(line) > depthOf(title) + (IS_MARKED.test(title) ? 0 : 1)

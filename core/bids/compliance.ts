/** Which requirements the drafts meet. No model has a say in it. */
import { tableToCsv } from '../../common/chats/structured.ts'
import { oneLine } from '../../common/text.ts'
import type { BidRequirement, ComplianceRow, Draft } from './run.ts'

const COLUMNS = [
  'id',
  'section',
  'text',
  'type',
  'deadline',
  'must_have',
  'status',
  'proposal_section',
] as const

const citedIds = (text: string) => new Set(text.match(/\bR\d+\b/g))

export function buildCompliance(requirements: BidRequirement[], drafts: Draft[]): ComplianceRow[] {
  const sections = drafts.map(({ title, text }) => ({ title, ids: citedIds(text) }))
  return requirements.map((requirement) => {
    const citing = sections.find(({ ids }) => ids.has(requirement.id))
    const otherwise = requirement.must_have ? 'missing' : 'assumed'
    return {
      ...requirement,
      status: citing ? 'covered' : otherwise,
      proposal_section: citing?.title ?? '',
      source_section: requirement.section,
    }
  })
}

export const withStatus = (compliance: ComplianceRow[], status: ComplianceRow['status']) =>
  compliance.filter((row) => row.status === status)

/** Of the must-haves. */
export function coveragePct(compliance: ComplianceRow[]): number {
  const mustHaves = compliance.filter(({ must_have }) => must_have)
  return mustHaves.length
    ? Math.round((100 * withStatus(mustHaves, 'covered').length) / mustHaves.length)
    : 100
}

/** In Markdown: the missing ones, then the assumed ones. */
export const uncoveredList = (compliance: ComplianceRow[]): string =>
  [...withStatus(compliance, 'missing'), ...withStatus(compliance, 'assumed')]
    .map(({ id, status, text }) => `- ${id} ${status.toUpperCase()}: ${oneLine(text)}`)
    .join('\n') || '- None'

export const complianceCsv = (compliance: ComplianceRow[]): string =>
  tableToCsv([COLUMNS, ...compliance.map((row) => COLUMNS.map((column) => row[column]))])

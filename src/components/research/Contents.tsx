import { useState } from 'react'
import type { ResearchReportDetail } from '../../../common/research.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Select } from '../widgets/fields.tsx'
import { Spinner } from '../widgets/marks.tsx'
import type { ResearchActions } from './actions.ts'

const USUAL_SECTION = 'Findings'

const reportHeadings = (text: string) =>
  Array.from(text.matchAll(/^(#{1,3})[ \t]+(.*)/gm), ({ 1: marks, 2: title, index }) => ({
    level: marks.length,
    title: title.trim(),
    index,
  }))

/** The report's headings, and the way to have one section written anew. */
export function Contents({ report, actions }: { report: ResearchReportDetail; actions: ResearchActions }) {
  const [chosen, setChosen] = useState(USUAL_SECTION)
  const headings = reportHeadings(report.report)
  if (!headings.length) return null
  const sections = [...new Set(headings.filter(({ level }) => level === 2).map(({ title }) => title))]
  const section = sections.includes(chosen) ? chosen : (sections[0] ?? USUAL_SECTION)
  const isExpanding = actions.busy === 'expand'
  return (
    <section className="card stack research-contents" aria-label="Contents">
      <h3>Contents</h3>
      <ul>
        {headings.map(({ level, title, index }) => (
          <li key={index} dir="auto" data-level={level}>
            {title}
          </li>
        ))}
      </ul>
      <div className="actions">
        <Select
          label="Section to expand"
          value={section}
          onChange={setChosen}
          options={sections.map((title) => ({ value: title, label: title }))}
        />
        <ActionButton size="sm" disabled={!!actions.busy} onClick={() => actions.expand(report, section)}>
          {isExpanding && <Spinner />}
          {isExpanding ? 'Expanding…' : 'Expand this section'}
        </ActionButton>
      </div>
    </section>
  )
}

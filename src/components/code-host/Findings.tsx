import type { ReviewFinding, Severity } from '../../../common/code-host.ts'
import { Badge, type BadgeTone } from '../widgets/marks.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'

const findingSeverityTones: Record<Severity, BadgeTone> = {
  critical: 'bad',
  high: 'warn',
  medium: 'accent',
  low: 'muted',
}

export function Findings({ findings }: { findings: ReviewFinding[] }) {
  return (
    <>
      <h4>Findings ({findings.length})</h4>
      {!findings.length && <p className="text-muted">No findings. The diff looks clean to the lenses.</p>}
      {findings.map(({ severity, file, line, title, message, suggestion }) => (
        <article key={`${file}:${line}:${title || message}`} className="card stack code-host-finding">
          <header>
            <Badge tone={findingSeverityTones[severity]}>{severity}</Badge>
            <code dir="ltr">
              {file}:{line}
            </code>
          </header>
          {title && <strong dir="auto">{title}</strong>}
          {message && <p dir="auto">{message}</p>}
          {suggestion && <ScrollingText className="raw max-h-none">{suggestion}</ScrollingText>}
        </article>
      ))}
    </>
  )
}

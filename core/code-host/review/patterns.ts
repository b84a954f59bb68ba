import type { DiffFile, ReviewFinding } from '../../../common/code-host.ts'

const QUOTE_LENGTH = 120

interface Rule extends Pick<ReviewFinding, 'severity' | 'title' | 'message'> {
  pattern: RegExp
}

const RULES: Rule[] = [
  {
    pattern: /\beval\s*\(/,
    severity: 'high',
    title: 'eval() on dynamic input',
    message: 'eval() executes arbitrary code. Use a safer parser or allow-list.',
  },
  {
    pattern: /dangerouslySetInnerHTML|innerHTML\s*=/,
    severity: 'high',
    title: 'Raw HTML injection',
    message: 'Raw HTML can enable XSS. Render as React text or sanitize the input.',
  },
  {
    pattern: /(password|secret|api[_-]?key)\s*[:=]\s*['"][^'"]{4,}['"]/i,
    severity: 'medium',
    title: 'Possible hardcoded secret',
    message:
      'A credential-like value appears in the diff. Move it to a secret store or environment variable.',
  },
  {
    pattern: /\b(TODO|FIXME)\b/,
    severity: 'low',
    title: 'Unfinished marker',
    message: 'TODO/FIXME left in added code. Resolve it or track it before merge.',
  },
  {
    pattern: /console\.log\(/,
    severity: 'low',
    title: 'Debug logging',
    message: 'console.log in added code; remove before merge or guard it behind a flag.',
  },
]

/** What can be found in the added lines without a model. */
export function heuristicFindings(files: DiffFile[]): ReviewFinding[] {
  return files.flatMap(({ filename, hunks }) => {
    const added = hunks.flatMap(({ lines }) => lines).filter(({ type }) => type === '+')
    return added.flatMap(({ content, newLine }) =>
      RULES.filter(({ pattern }) => pattern.test(content)).map(({ severity, title, message }) => ({
        file: filename,
        line: newLine!,
        severity,
        title,
        message: `${message} (line: ${content.trim().slice(0, QUOTE_LENGTH)})`,
        suggestion: '',
      })),
    )
  })
}

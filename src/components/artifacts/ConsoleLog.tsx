import { dateLocale } from '../../i18n/language.ts'
import { ScrollingText } from '../widgets/ScrollingText.tsx'
import type { ConsoleLine } from './use-console.ts'

const TONES = new Map([
  ['error', 'bad'],
  ['warn', 'warn'],
])

export function ConsoleLog({ lines }: { lines: ConsoleLine[] }) {
  return (
    <ScrollingText className="artifacts-console" role="log" aria-label="Artifact console" dir="ltr">
      {lines.map(({ number, level, text, time }) => (
        <span key={number} data-tone={TONES.get(level) ?? 'muted'}>
          [{new Date(time).toLocaleTimeString(dateLocale())}] {text}
        </span>
      ))}
      {!lines.length && (
        <span className="empty">
          No console output yet. Press Run, then come back here — console.log and errors from the artifact
          appear here.
        </span>
      )}
    </ScrollingText>
  )
}

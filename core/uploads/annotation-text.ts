/** The marks on an upload in words: for a model, and as a summary for the person. */
import type { Annotation } from '../../common/annotations.ts'

const CITED_TEXT = 120

/** Goes with the file wherever a model is given it; empty without marks. */
export function buildAnnotationContext(name: string, annotations: Annotation[]): string {
  if (!annotations.length) return ''
  const brief = annotations.map(({ id, type, page, bbox, text, color }) => ({
    id,
    type,
    page,
    bbox,
    text,
    color,
  }))
  return [
    `\n\n[Annotations on "${name}" (${annotations.length})]`,
    annotations.map(citation).join(' '),
    `JSON: ${JSON.stringify(brief, null, 1)}`,
    'Use page+box coordinates to refer to marked regions.',
  ].join('\n')
}

/** Markdown, page by page. */
export function summarizeAnnotations(annotations: Annotation[]): string {
  if (!annotations.length) return 'No annotations on this file.'
  const pages = [...Map.groupBy(annotations, ({ page }) => page)].sort(([a], [b]) => a - b)
  return [
    '# Annotation summary\n',
    `${annotations.length} annotation(s) across ${pages.length} page(s)\n`,
    ...pages.flatMap(([page, marks]) => [
      `## Page ${page} (${marks.length})\n`,
      ...marks.map(summaryLine),
      '',
    ]),
  ].join('\n')
}

function citation({ page, type, bbox, text }: Annotation): string {
  const words = text && `: '${text.slice(0, CITED_TEXT).toWellFormed()}'`
  return `[page ${page}, ${type} ${boxText(bbox)}${words}]`
}

const summaryLine = ({ type, bbox, text }: Annotation) =>
  `- ${type} box ${boxText(bbox)}${text && ` — ${text}`}`

/** Two decimals at most and one at least: 0.13, 0.5, 1.0. */
const boxText = (bbox: number[]) =>
  bbox.map((edge) => (Math.round(edge * 1000) / 1000).toFixed(2).replace(/0$/, '')).join(',')

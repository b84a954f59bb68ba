import { isFlowchart, readDiagramText, type Validation } from './diagram-text.ts'
import { type Flowchart, parseFlowchart } from './flowchart.ts'

const MAX_MERMAID_CHARS = 20_000
const MAX_NODES = 64
const MAX_PER_DEPTH = 8
/** Laying out edges takes the window's time, and more of them make no picture. */
const MAX_EDGES = 200

const MERMAID_KINDS = [
  'flowchart',
  'graph',
  'sequenceDiagram',
  'classDiagram',
  'stateDiagram',
  'stateDiagram-v2',
  'erDiagram',
  'gantt',
  'pie',
  'gitGraph',
  'mindmap',
  'timeline',
  'journey',
  'quadrantChart',
  'requirementDiagram',
  'sankey-beta',
  'xychart-beta',
  'block-beta',
]

const LABELS = /"[^"\n]*"|\[[^[\]\n]*\]|\([^()\n]*\)|\{[^{}\n]*\}|\|[^|\n]*\||^[^:\n"]*:.*/gm

const FORBIDDEN: [what: string, isIn: (text: string) => boolean][] = [
  ['<script>', (text) => /<\s*script/i.test(text)],
  ['javascript: URLs', (text) => /javascript:/i.test(text)],
  // Only a statement is meant: "Click Save" is a step of every other flow.
  ['click actions', (text) => /(?:^|;)[ \t]*click[ \t]+\w/im.test(text.replace(LABELS, '""'))],
  ['href links', (text) => /\bhref\b/i.test(text)],
]

/** Whether the text of a `mermaid` fence is small and safe enough to draw. */
export function validateMermaid(src: unknown): Validation {
  if (typeof src !== 'string' || !src.trim()) return { ok: false, errors: ['diagram is empty'] }
  const text = src.replaceAll('\r\n', '\n')
  const errors: string[] = []
  if (text.length > MAX_MERMAID_CHARS)
    errors.push(`diagram is too large (${text.length} characters, max ${MAX_MERMAID_CHARS})`)
  for (const [what, isIn] of FORBIDDEN) if (isIn(text)) errors.push(`diagrams must not contain ${what}`)

  // Of a text that is refused for its size, the beginning tells enough.
  const beginning = text.slice(0, MAX_MERMAID_CHARS)
  const { word } = readDiagramText(beginning)
  if (!MERMAID_KINDS.includes(word))
    errors.push(
      `unsupported diagram type "${word}" (expected flowchart, sequenceDiagram, classDiagram, stateDiagram, erDiagram, gantt or pie)`,
    )
  if (isFlowchart(word)) errors.push(...excessesOf(parseFlowchart(beginning)))
  return { ok: !errors.length, errors }
}

function excessesOf(chart: Flowchart): string[] {
  const errors: string[] = []
  if (chart.nodes.size > MAX_NODES) errors.push(`too many nodes (${chart.nodes.size}, max ${MAX_NODES})`)
  for (const [depth, count] of nodesPerDepth(chart).entries())
    if (count > MAX_PER_DEPTH)
      errors.push(`too many nodes at depth ${depth + 1} (${count}, max ${MAX_PER_DEPTH} per depth)`)
  if (chart.edges.length > MAX_EDGES) errors.push(`too many connections (max ${MAX_EDGES})`)
  return errors
}

/** Counts nodes by the shortest way from one at which nothing points. A ring without a way in has no depth. */
function nodesPerDepth({ nodes, edges }: Flowchart): number[] {
  const bySource = Map.groupBy(edges, ({ from }) => from)
  const unplaced = new Set(edges.map(({ to }) => to))
  const counts: number[] = []
  let layer = [...nodes.keys()].filter((id) => !unplaced.has(id))
  while (layer.length) {
    counts.push(layer.length)
    const targets = layer.flatMap((id) => bySource.get(id) ?? []).map(({ to }) => to)
    layer = targets.filter((id) => unplaced.delete(id))
  }
  return counts
}

export interface DiagramFence {
  type: 'mermaid' | 'vegalite'
  language: DiagramFence['type']
  source: string
  /** Of the opening backticks. */
  index: number
}

const FENCE = /```(mermaid|vegalite)[ \t]*\r?\n(.*?)(?:```|$)/gis

/** The diagrams and charts of a whole answer, in their order. One that is not closed runs to the end. */
export function detectDiagramFences(text: unknown): DiagramFence[] {
  if (typeof text !== 'string') return []
  return [...text.matchAll(FENCE)].map(({ 1: word, 2: body, index }) => {
    const type = word.toLowerCase() as DiagramFence['type']
    return { type, language: type, source: body.replaceAll('\r\n', '\n').trim(), index }
  })
}

export const detectDiagramFence = (text: unknown): DiagramFence | null => detectDiagramFences(text)[0] ?? null

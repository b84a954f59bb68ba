import type { FlowEdge } from '../../../../common/diagrams/flowchart.ts'

/** An edge as it runs with the flow. One that closes a loop is turned round. */
export interface Course {
  edge: FlowEdge
  upper: string
  lower: string
  isBack: boolean
}

/** Puts every node into a layer below all that lead to it. `edges` holds none from a node to itself. */
export function layersOf(ids: string[], edges: FlowEdge[]) {
  const { courses, lastFirst } = withoutLoops(ids, edges)
  const into = Map.groupBy(courses, ({ lower }) => lower)
  const outOf = Map.groupBy(courses, ({ upper }) => upper)
  const layers = new Map<string, number>()
  for (const id of lastFirst.toReversed())
    layers.set(id, Math.max(0, ...(into.get(id) ?? []).map(({ upper }) => layers.get(upper)! + 1)))

  // A source that is needed late stands right above its first use.
  for (const id of lastFirst) {
    const below = (outOf.get(id) ?? []).map(({ lower }) => layers.get(lower)!)
    if (below.length > (into.get(id)?.length ?? 0)) layers.set(id, Math.min(...below) - 1)
  }
  const used = [...new Set(layers.values())].sort((a, b) => a - b)
  for (const [id, layer] of layers) layers.set(id, used.indexOf(layer))
  return { layers, courses }
}

/** Follows the edges in the order in which they were written; one that returns to the way taken leads back. */
function withoutLoops(ids: string[], edges: FlowEdge[]) {
  const bySource = Map.groupBy(edges, ({ from }) => from)
  const way = new Set<string>()
  const done = new Set<string>()
  const back = new Set<FlowEdge>()
  function visit(id: string): void {
    if (done.has(id)) return
    way.add(id)
    for (const edge of bySource.get(id) ?? []) {
      if (way.has(edge.to)) back.add(edge)
      else visit(edge.to)
    }
    way.delete(id)
    done.add(id)
  }
  for (const id of [...bySource.keys(), ...ids]) visit(id)

  const courses = edges.map((edge): Course => {
    const isBack = back.has(edge)
    return { edge, isBack, upper: isBack ? edge.to : edge.from, lower: isBack ? edge.from : edge.to }
  })
  return { courses, lastFirst: [...done] }
}

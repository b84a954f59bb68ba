import type { Point } from '../desktop.ts'
import { answer, type XServer } from './server.ts'

export async function xPointer({ X, root, scale }: XServer): Promise<Point> {
  const { rootX, rootY } = await answer<{ rootX: number; rootY: number }>((done) =>
    X.QueryPointer(root, done),
  )
  return { x: Math.round(rootX / scale), y: Math.round(rootY / scale) }
}

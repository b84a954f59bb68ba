import type { FileMeta } from './files.ts'

/** The places that a model finds on a screenshot lie on a grid from 0 to this, across and down. */
export const GRID = 1000

declare module './events.ts' {
  interface ServerEvents {
    'screen.captured': { files: FileMeta[] }
  }
}

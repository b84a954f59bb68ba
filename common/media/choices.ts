/** What the person has chosen in the Media settings. */

import { clampTo } from '../numbers.ts'
import {
  ASPECTS,
  type Aspect,
  EDGE,
  ENGINES,
  type Engine,
  keyIn,
  kindOf,
  type MediaKind,
  SECONDS,
  STYLES,
  type Style,
  usualAspect,
} from './formats.ts'

export interface MediaChoices {
  kind: MediaKind
  style: Style
  aspect: Aspect
  longEdge: number
  seconds: number
  engine: Engine
  /** The prompt writer works on the typed words. */
  refine: boolean
}

export const USUAL_EDGE = { photo: 1344, video: 1920 }

/** Whatever was saved, with a sound value in every field. */
export function mediaSettings(saved: { [Field in keyof MediaChoices]?: unknown } = {}): MediaChoices {
  const kind = kindOf(saved.kind)
  return {
    kind,
    style: keyIn(STYLES, saved.style) ?? 'photoreal',
    aspect: keyIn(ASPECTS, saved.aspect) ?? usualAspect(kind),
    longEdge: clampTo(Number(saved.longEdge) || USUAL_EDGE[kind], EDGE),
    seconds: clampTo(Number(saved.seconds) || SECONDS.usual, SECONDS),
    engine: keyIn(ENGINES, saved.engine) ?? 'flux',
    refine: saved.refine !== false,
  }
}

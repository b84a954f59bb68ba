/** What can be ordered from the media PC, and how large it comes out. */
import { clampTo } from '../numbers.ts'

export type MediaKind = 'photo' | 'video'

export const ENGINES = { flux: 'FLUX/LTX', qwen: 'Qwen' }
export type Engine = keyof typeof ENGINES

/** The looks, with their names. */
export const STYLES = { photoreal: 'Photoreal', animated: 'Animated', cgi: 'CGI' }
export type Style = keyof typeof STYLES

type Size = [width: number, height: number]

export const ASPECTS = {
  portrait: [4, 5],
  square: [1, 1],
  landscape: [16, 9],
  vertical: [9, 16],
} satisfies Record<string, Size>
export type Aspect = keyof typeof ASPECTS

export const MEDIA_SIZES = {
  portrait: [1080, 1350],
  square: [1080, 1080],
  landscape: [1920, 1080],
  vertical: [1080, 1920],
  '2k-portrait': [1440, 1800],
  '2k-landscape': [2560, 1440],
  '2k-vertical': [1440, 2560],
} satisfies Record<string, Size>

/** A runner's own limits replace the defaults whole, so any of them may be missing. */
export interface MediaLimits {
  /** The longest side of a photo, by engine. */
  photo?: Partial<Record<Engine, number>>
  video?: { maxLongEdge?: number; maxSeconds?: number; maxSecondsAbove1920?: number }
}

export const DEFAULT_LIMITS = {
  photo: { flux: 2560, qwen: 2048 },
  video: { maxLongEdge: 2560, maxSeconds: 10, maxSecondsAbove1920: 5 },
}

export const EDGE = { least: 512, most: 2560 }
export const SECONDS = { least: 3, usual: 5, most: 10 }
/** Width × height × seconds of the largest clip that the graphics memory holds. */
export const VIDEO_BUDGET = 1088 * 1920 * 5

/** Two shapes of which one is nearer by less are as near as each other. */
const AS_NEAR = 0.01
const FULL_HD = 1920
const PHOTO_EDGE_OTHERWISE = 2048
/** How many pixels the blocks have in which the models draw. */
const BLOCK = 16

/** The key, if the table has it. */
export const keyIn = <Table extends object>(table: Table, key: unknown) =>
  typeof key === 'string' && Object.hasOwn(table, key) ? (key as keyof Table) : undefined

export const kindOf = (kind: unknown): MediaKind => (kind === 'video' ? 'video' : 'photo')
export const usualAspect = (kind: MediaKind): Aspect => (kind === 'video' ? 'vertical' : 'portrait')

/** The shape that loses least of a picture. A photo of 4:3 lies between two, and stays wide. */
export function nearestAspect(width: number, height: number): Aspect {
  const distance = (aspect: Aspect) =>
    Math.abs(Math.log((width * ASPECTS[aspect][1]) / (height * ASPECTS[aspect][0])))
  return (Object.keys(ASPECTS) as Aspect[]).reduce((best, aspect) =>
    distance(aspect) < distance(best) + AS_NEAR ? aspect : best,
  )
}

/** A shape by its name, or by its sides, as in "16:9". */
export function aspectIn(given: unknown): Aspect | undefined {
  const text = String(given ?? '').toLowerCase()
  const [, width, height] = /(\d+) ?[:x×] ?(\d+)/.exec(text) ?? []
  return keyIn(ASPECTS, text) ?? (width ? nearestAspect(Number(width), Number(height)) : undefined)
}

const scaled = (size: number[], factor: number, round = Math.round) =>
  size.map((side) => round((side * factor) / BLOCK) * BLOCK) as Size

interface SizeWish {
  aspect?: unknown
  longEdge?: unknown
  /** A key of `MEDIA_SIZES`, for wishes without a shape and an edge. */
  size?: unknown
  kind?: MediaKind
}

export function sizeFor({ aspect, longEdge, size, kind = 'photo' }: SizeWish): Size {
  const shape = aspectIn(aspect)
  const edge = Math.round(Number(longEdge))
  if (!shape || !edge) return MEDIA_SIZES[keyIn(MEDIA_SIZES, size) ?? usualAspect(kind)]
  return scaled(ASPECTS[shape], clampTo(edge, EDGE) / Math.max(...ASPECTS[shape]))
}

/** A size of the same shape, with no side over `edge`. */
export const withinEdge = (size: Size, edge: number): Size =>
  Math.max(...size) > edge ? scaled(size, edge / Math.max(...size)) : size

export const longestEdge = (limits: MediaLimits, kind: MediaKind, engine: Engine): number =>
  kind === 'video'
    ? limits.video?.maxLongEdge || DEFAULT_LIMITS.video.maxLongEdge
    : limits.photo?.[engine] || PHOTO_EDGE_OTHERWISE

/** Seconds that a video with this longest side may last. */
export function longestVideo({ video }: MediaLimits, edge: number): number {
  const limit = edge > FULL_HD ? 'maxSecondsAbove1920' : 'maxSeconds'
  return video?.[limit] || DEFAULT_LIMITS.video[limit]
}

/** Size and length of a wish, as far as the media PC goes. */
export function withinLimits(
  wish: SizeWish & { kind: MediaKind; engine: Engine; seconds: number },
  limits: MediaLimits,
): { width: number; height: number; seconds: number } {
  const [width, height] = withinEdge(sizeFor(wish), longestEdge(limits, wish.kind, wish.engine))
  const most = longestVideo(limits, Math.max(width, height))
  return { width, height, seconds: clampTo(wish.seconds, { least: SECONDS.least, most }) }
}

/** A clip over the budget is made smaller, not shorter. */
export function withinBudget(size: Size, seconds: number): Size {
  const cost = size[0] * size[1] * seconds
  return cost > VIDEO_BUDGET ? scaled(size, Math.sqrt(VIDEO_BUDGET / cost), Math.floor) : size
}

/** The model behind an engine, as captions and file names call it. */
export const modelName = (engine: Engine, kind: MediaKind): string =>
  engine === 'qwen' ? 'Qwen-Image' : kind === 'video' ? 'LTX-2' : 'FLUX.2'

/** Makes sound cards of whatever a request, a model or a file holds. */
import {
  CANVAS_MAX_BODY,
  CANVAS_TYPES,
  type CardAttachment,
  type CardLink,
  type CardType,
  type ChatCanvasCard,
  NEW_CHECKLIST,
} from '../../common/canvas.ts'
import { isId, uid } from '../../common/ids.ts'
import { clampTo } from '../../common/numbers.ts'
import { isRecord } from '../../common/records.ts'
import { checked, is } from '../../common/shape.ts'
import { asText, cleanLine } from '../../common/text.ts'
import { freePlace } from './free-place.ts'

export const CANVAS_MAX_CARDS = 200
const CANVAS_MAX_VERSIONS = 50
const MAX_TITLE = 200
const MAX_LABEL = 100
const MAX_MESSAGE_ID = 128
/** Of links, and of attachments. */
const MAX_ENTRIES = 20

const WIDTH = { least: 220, usual: 300, most: 640 }
const FIRST_PLACE = 40

export type CardData = Partial<Record<keyof ChatCanvasCard, unknown>>

const LIST = is.list(is.anything)

export function numberOr(value: unknown, otherwise: number): number {
  const number = is.plain.isKind(value) ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : otherwise
}

const isType = (value: unknown): value is CardType => CANVAS_TYPES.includes(value as CardType)
const bodyOf = (value: unknown) => asText(value).slice(0, CANVAS_MAX_BODY)
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])

const linksOf = (value: unknown): CardLink[] =>
  recordsIn(value)
    .slice(0, MAX_ENTRIES)
    .map(({ to, label }) => ({ to: asText(to), label: asText(label).slice(0, MAX_LABEL) }))
    .filter(({ to }) => to)

function attachmentsOf({ attachments, attachmentIds }: CardData): CardAttachment[] {
  const byId = Array.isArray(attachmentIds) ? attachmentIds.map((id) => ({ id })) : []
  return recordsIn(attachments ?? byId)
    .slice(0, MAX_ENTRIES)
    .map(({ id, name }) => ({ id: asText(id), name: asText(name || id).slice(0, MAX_TITLE) }))
    .filter(({ id }) => id)
}

function normalizeCard(card: CardData): ChatCanvasCard {
  const now = Date.now()
  const attachments = attachmentsOf(card)
  return {
    id: asText(card.id),
    type: isType(card.type) ? card.type : 'note',
    title: cleanLine(card.title || '', MAX_TITLE) || 'Untitled',
    body: bodyOf(card.body),
    x: numberOr(card.x, FIRST_PLACE),
    y: numberOr(card.y, FIRST_PLACE),
    w: clampTo(numberOr(card.w, WIDTH.usual), WIDTH),
    links: linksOf(card.links),
    pinned: !!card.pinned,
    attachments,
    attachmentIds: attachments.map(({ id }) => id),
    sourceMessageId: card.sourceMessageId ? asText(card.sourceMessageId).slice(0, MAX_MESSAGE_ID) : null,
    sourceAt: card.sourceAt ? numberOr(card.sourceAt, 0) : null,
    versions: recordsIn(card.versions)
      .slice(-CANVAS_MAX_VERSIONS)
      .map(({ body, at }) => ({ body: bodyOf(body), at: numberOr(at, now) })),
    createdAt: numberOr(card.createdAt, now),
    updatedAt: numberOr(card.updatedAt, now),
  }
}

export const normalizeCards = (cards: unknown): ChatCanvasCard[] =>
  recordsIn(cards)
    .filter(({ id }) => isId(id))
    .slice(0, CANVAS_MAX_CARDS)
    .map(normalizeCard)

/** `cards` lie on the board already. Without a place of its own the new one gets a free one. */
export function newCard(data: CardData, cards: ChatCanvasCard[]): ChatCanvasCard {
  if (data.attachments == null && data.attachmentIds) checked(LIST, data.attachmentIds, 'attachmentIds')
  const now = Date.now()
  const body = data.body ?? (data.type === 'checklist' ? NEW_CHECKLIST : '')
  const card = normalizeCard({
    ...data,
    id: uid('card_'),
    body,
    versions: [{ body, at: now }],
    createdAt: now,
    updatedAt: now,
  })
  const place = freePlace(cards, card)
  return { ...card, x: numberOr(data.x, place.x), y: numberOr(data.y, place.y) }
}

export function changedCard(card: ChatCanvasCard, patch: CardData): ChatCanvasCard {
  const { title = card.title, body = card.body, pinned = card.pinned, links = card.links } = patch
  const { attachments = card.attachments } = patch
  const now = Date.now()
  return normalizeCard({
    ...card,
    type: isType(patch.type) ? patch.type : card.type,
    title,
    body,
    x: numberOr(patch.x, card.x),
    y: numberOr(patch.y, card.y),
    w: numberOr(patch.w, card.w),
    links,
    pinned,
    attachments: checked(LIST, attachments, 'attachments'),
    versions: bodyOf(body) === card.body ? card.versions : [...card.versions, { body: card.body, at: now }],
    updatedAt: now,
  })
}

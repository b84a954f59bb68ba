export const CANVAS_TYPES = ['note', 'highlight', 'attachment', 'checklist', 'code'] as const
export type CardType = (typeof CANVAS_TYPES)[number]

/** The most characters of a card's body. */
export const CANVAS_MAX_BODY = 20_000
/** Characters of an earlier body that the windows get and show. */
export const CANVAS_HISTORY_SHOWN = 200
export const NEW_CHECKLIST = '- [ ] New task'

export interface CardLink {
  /** The id of another card, which may be gone. */
  to: string
  label: string
}

export interface CardAttachment {
  /** The id of an upload. */
  id: string
  name: string
}

export interface ChatCanvasCard {
  id: string
  type: CardType
  title: string
  body: string
  /** The place of the card's top left corner. */
  x: number
  y: number
  /** The card's width; the height is that of its text. */
  w: number
  links: CardLink[]
  /** The model is told of the card while the board's context is on. */
  pinned: boolean
  attachments: CardAttachment[]
  attachmentIds: string[]
  /** The message that the card was made of, and when that was written. */
  sourceMessageId: string | null
  sourceAt: number | null
  /** The body that the card began with, then each one that was replaced. */
  versions: { body: string; at: number }[]
  createdAt: number
  updatedAt: number
}

/** The board of one chat. */
export interface ChatCanvas {
  chatId: string
  /** The owner is only recorded: who may see a board is decided by its chat. */
  owner: string | null
  /** Grows with every change. */
  updatedAt: number
  contextEnabled: boolean
  /** The cards in the order of their making. */
  cards: ChatCanvasCard[]
}

import { oneLine } from '../../../common/text.ts'
import { useAppStore } from '../../store/store.ts'
import { isTypingTarget } from '../widgets/typing.ts'

/** A passage that the person has selected inside one answer. */
export interface ChosenText {
  text: string
  chatId: string
  msgId: string
  /** The message has a bookmark already. */
  isSaved: boolean
  /** What the person has noted about the message. */
  note: string
  /** In pixels of the window. */
  place: DOMRect
}

const MIN_LENGTH = 3

export function chosenText(): ChosenText | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || isTypingTarget(document.activeElement)) return null
  const text = oneLine(selection.toString())
  if (text.length < MIN_LENGTH) return null

  const range = selection.getRangeAt(0)
  const msgId = messageAt(range.startContainer)
  // A paragraph that is selected whole ends at the very start of whatever follows it.
  if (!msgId || (range.endOffset > 0 && messageAt(range.endContainer) !== msgId)) return null
  const chat = Object.values(useAppStore.getState().paneChats).find(({ messages }) =>
    messages.some(({ id, role }) => id === msgId && role === 'assistant'),
  )
  const bookmark = chat?.messages.find(({ id }) => id === msgId)?.bookmark
  if (!chat || bookmark?.highlights.some((highlight) => highlight.text === text)) return null
  const place = range.getBoundingClientRect()
  return { text, chatId: chat.id, msgId, isSaved: !!bookmark, note: bookmark?.note ?? '', place }
}

const messageAt = (node: Node): string | undefined =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('[data-msg-id]')?.dataset.msgId

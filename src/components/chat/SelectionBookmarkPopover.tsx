import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { MAX_BOOKMARK_NOTE } from '../../../common/chats/messages.ts'
import { WINDOW_EVENTS } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { placeBeside } from '../widgets/in-view.ts'
import { useEscape } from '../widgets/layers.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { type ChosenText, chosenText } from './chosen-text.ts'

/** Milliseconds until the page knows the new selection. */
const SETTLING = 10

/**
 * Offers to keep a passage that the person selects in an answer: when the selection toolbar hands it over, or at
 * once where that is switched off. It stands once in the window.
 */
export function SelectionBookmarkPopover() {
  const [chosen, choose] = useState<ChosenText | null>(null)
  const [note, setNote] = useState('')
  const dialog = useRef<HTMLDivElement>(null)
  const isOpen = !!chosen

  const isInside = (event: Event) =>
    event.target instanceof Element && !!event.target.closest('.chat-keep-text')
  const release = useEffectEvent((event: Event) => {
    if (isInside(event)) return
    if (useAppStore.getState().settings?.selectionToolbar !== false) choose(null)
    else setTimeout(() => choose(chosenText()), SETTLING)
  })
  const leave = useEffectEvent((event: Event) => {
    if (chosen && !isInside(event)) choose(null)
  })
  useEscape(isOpen, () => choose(null))
  useLayoutEffect(() => {
    if (chosen) placeBeside(dialog.current!, chosen.place)
  }, [chosen])

  useEffect(() => {
    const ended = new AbortController()
    const { signal } = ended
    addEventListener('mouseup', (event) => release(event), { signal })
    addEventListener('scroll', (event) => leave(event), { signal, capture: true, passive: true })
    addEventListener('resize', (event) => leave(event), { signal })
    addEventListener(WINDOW_EVENTS.selectionOpen, (event) => leave(event), { signal })
    addEventListener(WINDOW_EVENTS.keepSelection, () => choose(chosenText()), { signal })
    return () => ended.abort()
  }, [])

  useEffect(() => {
    if (!isOpen) return
    dispatchEvent(new Event(WINDOW_EVENTS.bookmarkOpen))
    return () => void dispatchEvent(new Event(WINDOW_EVENTS.bookmarkClose))
  }, [isOpen])

  if (!chosen) return null
  const { text, chatId, msgId, isSaved } = chosen
  const { toggleBookmark, addHighlight, updateBookmark, toast } = useAppStore.getState()

  const keep = async (work: Promise<unknown>, done?: string) => {
    if (!(await toastFailure(work))) return
    if (done) toast(done, 'ok')
    choose(null)
    setNote('')
    getSelection()?.removeAllRanges()
  }
  const saveNote = () => {
    // A message has one note, to which every passage adds.
    const whole = [chosen.note, note.trim()].filter(Boolean).join('\n')
    if (whole.length > MAX_BOOKMARK_NOTE)
      toast('The note of this message is full. Shorten it under Saved.', 'bad')
    else if (note.trim()) void keep(updateBookmark(chatId, msgId, { note: whole }), 'Note saved')
  }
  return (
    <div
      ref={dialog}
      className="chat-keep-text float"
      role="dialog"
      aria-label="Bookmark selection"
      data-bookmark-dialog
    >
      <q className="line-clamp-2 text-muted">{text}</q>
      <div className="actions">
        <ActionButton
          size="sm"
          aria-label="Highlight selection"
          onClick={() => keep(addHighlight(chatId, msgId, text), 'Highlighted')}
        >
          Highlight
        </ActionButton>
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label={isSaved ? undefined : 'Bookmark selection'}
          onClick={() => keep(toggleBookmark(chatId, msgId))}
        >
          {isSaved ? 'Remove bookmark' : 'Bookmark'}
        </ActionButton>
      </div>
      <form onSubmit={saveNote}>
        <input {...textInput(note, setNote)} aria-label="Add note" placeholder="Add note" />
        <ActionButton type="submit" size="sm" aria-label="Save note for this message" disabled={!note.trim()}>
          Add note
        </ActionButton>
      </form>
    </div>
  )
}

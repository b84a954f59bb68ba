import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef } from 'react'
import { ELEMENT_IDS, MESSAGE_BOX, paneMessageBox } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from './state.ts'

export function TextBox({ isDraggedOver }: { isDraggedOver: boolean }) {
  const { text, setText, pane, isFocused, isAnswering, uploadFiles, send } = useComposer()
  const enterSends = useAppStore((state) => state.settings?.sendOnEnter !== false)
  const t = useUiText()
  const box = useFocus()

  function press(event: KeyboardEvent): void {
    // That Enter ends a word of an input method.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || !enterSends) return
    event.preventDefault()
    send()
  }

  function paste(event: ClipboardEvent): void {
    const files = [...event.clipboardData.files]
    if (!files.length) return
    event.preventDefault()
    void uploadFiles(files)
  }

  return (
    <textarea
      ref={box}
      id={isFocused ? ELEMENT_IDS.composer : undefined}
      aria-label={pane === null ? MESSAGE_BOX : paneMessageBox(pane)}
      rows={1}
      dir="auto"
      placeholder={
        isDraggedOver
          ? 'Drop files to attach'
          : isAnswering
            ? 'Type your next message (queued)'
            : t('messagePlaceholder')
      }
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={press}
      onPaste={paste}
    />
  )
}

/** The box takes the focus when it appears and when something is quoted; in split view only the focused pane's. */
function useFocus() {
  const { isFocused } = useComposer()
  const quote = useAppStore((state) => state.pendingQuote)
  const box = useRef<HTMLTextAreaElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a pane that gets the focus has it where the person put it
  useEffect(() => {
    if (isFocused) box.current!.focus()
  }, [quote])
  return box
}

import { type DragEvent, type MouseEvent, useState } from 'react'
import type { BarProps } from '../../slots/bars.ts'
import { composerPanels } from '../../slots/composer.ts'
import { useAppStore } from '../../store/store.ts'
import { collectDroppedFiles } from '../widgets/dropped-files.ts'
import { Hint } from './Hint.tsx'
import { Panels } from './Panels.tsx'
import { ComposerContext } from './state.ts'
import { TextBox } from './TextBox.tsx'
import { Toolbar } from './Toolbar.tsx'
import { useComposerState } from './use-composer-state.ts'
import './composer.css'

/**
 * The message box at the foot of every chat pane. Text, files and options belong to the chat and lie in the
 * store. Give it no `key`: its panels start afresh with every other chat by themselves, but stay as they are
 * when the empty chat is made.
 */
export function Composer({ chatId, paneIndex }: BarProps) {
  const startedChatId = useAppStore((state) => state.startedChatId)
  const [shown, setShown] = useState({ chatId, key: 0 })
  if (chatId !== shown.chatId) {
    const isSame = !shown.chatId && chatId === startedChatId
    setShown({ chatId, key: isSame ? shown.key : shown.key + 1 })
  }
  return <ChatComposer key={shown.key} chatId={chatId} paneIndex={paneIndex} />
}

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** What holds buttons is the ground between them. */
const GROUND = ':has(button, textarea)'

function ChatComposer(place: BarProps) {
  const composer = useComposerState(place)
  const [isDraggedOver, setDraggedOver] = useState(false)
  const { isPrivate, uploadFiles, box } = composer

  function drop(event: DragEvent): void {
    setDraggedOver(false)
    if (!hasFiles(event)) return
    event.preventDefault()
    void collectDroppedFiles(event.dataTransfer).then(uploadFiles)
  }

  /** A click between the buttons is meant for the box, and takes the text from no other field. */
  function keepTyping(event: MouseEvent<Element>): void {
    const [frame, target] = [event.currentTarget, event.target as Element]
    if (!frame.contains(target) || !target.matches(GROUND)) return
    event.preventDefault()
    if (!frame.querySelector('textarea:focus, input:focus')) box.current?.focus()
  }

  return (
    <ComposerContext value={composer}>
      <div className="composer-foot">
        <Panels of={composerPanels.aboveFrame} />
        {/* biome-ignore lint/a11y/noStaticElementInteractions: files can be chosen and pasted, too */}
        <div
          className={`composer ${isPrivate ? 'composer-private' : ''} ${isDraggedOver ? 'composer-dragged-over' : ''}`}
          data-drop-target="composer"
          onDragOver={(event) => setDraggedOver(hasFiles(event))}
          onDragLeave={(event) =>
            event.currentTarget.contains(event.relatedTarget as Node | null) || setDraggedOver(false)
          }
          onDrop={drop}
          onMouseDown={keepTyping}
        >
          <Panels of={composerPanels.aboveBox} />
          <TextBox isDraggedOver={isDraggedOver} />
          <Panels of={composerPanels.belowBox} />
          <Toolbar />
        </div>
        <Panels of={composerPanels.belowFrame} />
        <Hint />
      </div>
    </ComposerContext>
  )
}

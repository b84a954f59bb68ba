import { useState } from 'react'
import type { ToolPart } from '../../../common/chats/messages.ts'
import { fileUrl } from '../../api/launch.ts'
import { canOpen } from '../../slots/openable.ts'
import { panels } from '../../slots/panels.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ImageDialog } from '../widgets/ImageDialog.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'

const LOOKED_AT = 'What the assistant looked at'

/** What a step was given, what came back, and what it looked at. */
export function StepDetails({ part, chatId }: { part: ToolPart; chatId?: string | null }) {
  const { name, args, result, images } = part
  const web = useAppStore((state) => state.web)
  return (
    <div className="stack activity-step-details">
      {name.startsWith('browser_') && canOpen(panels.browser, web) && (
        <ActionButton
          size="sm"
          aria-label="View this step in the browser timeline"
          onClick={() => useAppStore.getState().setUi({ right: 'browser' })}
        >
          View in timeline
        </ActionButton>
      )}
      <ScrollingText className="raw w-full">{JSON.stringify(args ?? {}, null, 1)}</ScrollingText>
      {result && <ScrollingText className="raw w-full">{result}</ScrollingText>}
      {images?.map((id) => (
        <Screenshot key={id} id={id} chatId={chatId} />
      ))}
    </div>
  )
}

function Screenshot({ id, chatId }: { id: string; chatId?: string | null }) {
  const [isOpen, setOpen] = useState(false)
  const source = fileUrl(id)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        <img src={source} alt={LOOKED_AT} loading="lazy" />
      </button>
      <ActionButton
        size="sm"
        aria-label="Ask about this screenshot"
        onClick={() => useAppStore.getState().openScreenViewer([{ id, name: 'screenshot.jpg' }], chatId)}
      >
        Ask about this
      </ActionButton>
      <ImageDialog open={isOpen} onClose={() => setOpen(false)} source={source} name={LOOKED_AT} />
    </>
  )
}

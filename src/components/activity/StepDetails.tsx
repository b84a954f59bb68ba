import { useState } from 'react'
import type { ToolPart } from '../../../common/chats/messages.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { canOpen } from '../frame/registry/entry.ts'
import { panels } from '../frame/registry/panels.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ImageDialog } from '../widgets/ImageDialog.tsx'

const LOOKED_AT = 'What the assistant looked at'

/** What a step was given, what came back, and what it looked at. */
export function StepDetails({ part }: { part: ToolPart }) {
  const { name, args, result, images } = part
  const web = useAppStore((state) => state.web)
  return (
    <div className="step-details">
      {name.startsWith('browser_') && canOpen(panels.browser, web) && (
        <ActionButton
          size="sm"
          aria-label="View this step in the browser timeline"
          onClick={() => useAppStore.getState().setUi({ right: 'browser' })}
        >
          View in timeline
        </ActionButton>
      )}
      <pre>{JSON.stringify(args ?? {}, null, 1)}</pre>
      {result && <pre>{result}</pre>}
      {images?.map((id) => (
        <Screenshot key={id} id={id} />
      ))}
    </div>
  )
}

function Screenshot({ id }: { id: string }) {
  const [isOpen, setOpen] = useState(false)
  const source = fileUrl(id)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        <img src={source} alt={LOOKED_AT} loading="lazy" />
      </button>
      <ImageDialog open={isOpen} onClose={() => setOpen(false)} source={source} name={LOOKED_AT} />
    </>
  )
}

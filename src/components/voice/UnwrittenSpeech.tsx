import { X } from 'lucide-react'
import { useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { useAppStore } from '../../store/store.ts'
import type { UnwrittenSpeech as Unwritten } from '../../store/voice.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { transcribe } from './recording.ts'
import { NOTHING_HEARD } from './use-dictation.ts'
import './voice.css'

const app = useAppStore.getState

/** What somebody said stays until it is written down. Its words go where they are when they try again. */
export function UnwrittenSpeech({ onText }: { onText(text: string): void }) {
  const unwritten = useAppStore((state) => state.unwritten)
  const [isWriting, setWriting] = useState(false)
  if (!unwritten.length) return null

  async function tryAgain(): Promise<void> {
    setWriting(true)
    try {
      for (const one of unwritten) await writeAgain(one, onText)
    } catch (error) {
      const reason = errorText(error)
      app().setUnwritten(app().unwritten.map((one) => ({ ...one, reason })))
    }
    setWriting(false)
  }

  function discard(): void {
    app().setUnwritten([])
    // Private words must not come back into another chat.
    const lasting = unwritten.filter(({ isPrivate }) => !isPrivate)
    const bringBack = () => app().setUnwritten([...lasting, ...app().unwritten])
    if (lasting.length) app().offerUndo('Recording discarded', bringBack)
  }

  return (
    <div className="notice voice-unwritten" data-tone="bad" role="alert">
      <span>Dictate failed: {unwritten.at(-1)!.reason} Your recording is kept.</span>
      <ActionButton size="sm" disabled={isWriting} onClick={tryAgain}>
        {isWriting && <Spinner />}
        {isWriting ? 'Writing it down…' : 'Try again'}
      </ActionButton>
      <IconButton icon={X} label="Discard the recording" onClick={discard} />
    </div>
  )
}

async function writeAgain(one: Unwritten, onText: (text: string) => void): Promise<void> {
  const text = await transcribe(one.speech, one.mayKeep)
  const { unwritten, setUnwritten, toast } = app()
  // The speech was discarded meanwhile, or has gone with its private chat.
  if (!unwritten.includes(one)) return
  setUnwritten(unwritten.filter((other) => other !== one))
  if (text) onText(text)
  else toast(NOTHING_HEARD)
}

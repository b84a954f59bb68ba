import { X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { plainLine } from '../../../common/markdown.ts'
import { cutEnd } from '../../../common/text.ts'
import type { VoiceState } from '../../../common/voice/conversation.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { useEscape } from '../widgets/layers.ts'
import { Meter } from '../widgets/marks.tsx'
import { interrupt, repeat, sendNow, start, stop } from './conversation.ts'
import './voice.css'

const REPLY_LENGTH = 400
/** Speech rarely gets louder than a third. */
const LEVEL_GAIN = 3

const LABELS: Partial<Record<VoiceState, string>> = {
  thinking: 'Thinking',
  speaking: 'Speaking',
  interrupted: 'Interrupted',
  stopped: 'Stopped',
}

const NOTES = {
  whisper: '',
  recognition: 'Speech recognition runs in your browser.',
  push: 'Each turn begins when you press Push to talk.',
}

const NO_VOICE =
  'No voice is installed here, so replies are not read aloud. On Linux, install speech-dispatcher.'

/** Stands in the message box of the focused chat, so that it covers neither the reply nor an approval card. */
export function VoiceConversationPanel() {
  const { box } = useComposer()
  const voice = useAppStore((state) => state.voice)
  const { state, active, isUnderWay, level, transcript, lastUser, lastAssistant, error, mode } = voice
  const label = LABELS[state] ?? 'Listening'
  const isRunning = active && isUnderWay
  const steps: [name: string, act: () => void, isOffered: unknown][] = [
    ['Interrupt', interrupt, active || isUnderWay],
    ['Repeat that', repeat, lastAssistant],
    ['Send now', sendNow, transcript],
  ]
  if (mode === 'push') steps.unshift(['Push to talk', start, true])

  function close(): void {
    useAppStore.getState().setUi({ voiceOpen: false })
    box.current?.focus()
  }
  useEscape(true, close)
  // Start takes the focus only from the button that opened the panel, which also comes along into another chat.
  const startButton = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (document.activeElement?.ariaLabel === 'Voice conversation') startButton.current!.focus()
  }, [])

  return (
    <section className="voice-panel" role="dialog" aria-label="Voice conversation">
      <header>
        <div role="status" aria-label={`Voice conversation state: ${label}`}>
          <strong>{label}</strong> {!LABELS[state] && !isUnderWay && 'begins when you press Start'}
        </div>
        <div className="voice-level">
          <span aria-hidden>Microphone level</span>
          <Meter value={level * LEVEL_GAIN} label="Microphone level" />
        </div>
        <IconButton icon={X} label="Close voice conversation panel" title="Close panel" onClick={close} />
      </header>
      {(lastUser || transcript || lastAssistant) && (
        <dl>
          <Said by="You:" words={lastUser} />
          <Said by="Heard:" words={transcript === lastUser ? '' : transcript} />
          <Said by="Brennic AI:" words={cutEnd(plainLine(lastAssistant), REPLY_LENGTH)} />
        </dl>
      )}
      {error && (
        <p role="alert" className="text-warn">
          {error}
        </p>
      )}
      {NOTES[mode] && <p className="note">{NOTES[mode]}</p>}
      {/* The browser lists its voices late: by the first reply it has them. */}
      {lastAssistant && !globalThis.speechSynthesis?.getVoices().length && <p className="note">{NO_VOICE}</p>}
      <div className="actions gap-1">
        <ActionButton ref={startButton} size="sm" variant={isRunning ? 'ghost' : 'primary'} onClick={start}>
          Start voice conversation
        </ActionButton>
        {steps.map(([name, act, isOffered]) => (
          <ActionButton key={name} size="sm" variant="ghost" disabled={!isOffered} onClick={act}>
            {name}
          </ActionButton>
        ))}
        <ActionButton size="sm" variant="danger" onClick={() => stop()}>
          Stop voice conversation
        </ActionButton>
      </div>
      <p className="note">
        Say "stop" to stop an answer, "repeat that" to hear it again, "stop listening" to leave, or "new chat"
        for a fresh chat. Talk over a reply to interrupt it.
      </p>
    </section>
  )
}

const Said = ({ by, words }: { by: string; words: string }) =>
  words && (
    <>
      <dt>{by}</dt>
      <dd dir="auto">{words}</dd>
    </>
  )

import { Mic, Square } from 'lucide-react'
import { useEffect, useEffectEvent, useRef } from 'react'
import { voiceInputOf } from '../../../common/voice/settings.ts'
import { parseSpokenCommands, tidyTranscript, withDictated } from '../../../common/voice/transcripts.ts'
import { shell } from '../../api/shell.ts'
import { WINDOW_EVENTS } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import type { Wording } from '../../slots/composer.ts'
import type { ComposerState } from '../../slots/composer-state.ts'
import { draftOf } from '../../store/drafts.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { takeEarlyPress } from '../../store/voice.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer } from '../composer/state.ts'
import { pressedCombo } from '../widgets/key-combos.ts'
import { Spinner } from '../widgets/marks.tsx'
import { sendWindowEvent, useWindowEvent } from '../widgets/window-events.ts'
import { stop as stopConversation } from './conversation.ts'
import { UnwrittenSpeech } from './UnwrittenSpeech.tsx'
import { type DictationState, useDictation } from './use-dictation.ts'

export const DictateButton = () => (useAppStore(({ web }) => isLimitedWebUser(web)) ? null : <Dictate />)

function Dictate() {
  const composer = useComposer()
  const { isFocused, isPrivate } = composer
  const lastWords = useRef('')
  const { state, start, stop } = useDictation(
    (heard) => {
      lastWords.current = writeDown(composer, heard, lastWords.current)
    },
    { isPrivate },
  )
  const t = useUiText()
  useShownAs(state)

  function toggle(): void {
    if (state === 'listening') {
      stop()
      return
    }
    // Dictation and conversation would both hear the same words.
    if (useAppStore.getState().voice.active) stopConversation()
    void start()
  }

  useWindowEvent(WINDOW_EVENTS.dictate, () => isFocused && toggle())
  useWindowEvent(WINDOW_EVENTS.pushToTalk, () => isFocused && toggle())
  // The keys go with the focus: in the other pane they could not end the dictation any more.
  const followFocus = useEffectEvent((hasFocus: boolean) => {
    if (!hasFocus) stop()
    else if (takeEarlyPress()) toggle()
  })
  useEffect(() => followFocus(isFocused), [isFocused])

  const isListening = state === 'listening'
  const label = t(isListening ? 'stopDictating' : 'dictate')
  return (
    <ToolButton
      icon={{ idle: Mic, listening: Square, writing: Spinner }[state]}
      label={label}
      title={label}
      className={isListening ? 'text-accent' : ''}
      onClick={toggle}
    >
      {isListening ? label : state === 'writing' && 'Writing it down…'}
    </ToolButton>
  )
}

export function UnwrittenDictation() {
  const composer = useComposer()
  return <UnwrittenSpeech onText={(heard) => writeDown(composer, heard)} />
}

/** Tells the box, the hint and the orb. */
function useShownAs(state: DictationState): void {
  const { setFlags } = useComposer()
  const tell = useEffectEvent(setFlags)
  useEffect(() => {
    if (state === 'idle') return
    const { setUi } = useAppStore.getState()
    tell({ dictation: state, readOnly: true })
    if (state === 'listening') setUi({ dictating: true })
    return () => {
      tell({ dictation: 'idle', readOnly: false })
      if (state === 'listening') setUi({ dictating: false })
    }
  }, [state])
}

/** Gives the words that it put into the box. "Delete that", said alone, takes back the `last` ones. */
function writeDown(composer: ComposerState, heard: string, last = ''): string {
  const { cleanup, handsFree, sendOnRelease } = voiceInputOf(useAppStore.getState().settings?.voiceInput)
  const tidy = cleanup ? tidyTranscript(heard) : heard
  const { text, action, takesBack } = handsFree
    ? parseSpokenCommands(tidy, { handsFree, draft: draftOf(useAppStore.getState(), composer.chatId) })
    : { text: tidy, action: null, takesBack: false }
  const box = composer.box.current
  // Whoever has gone on to another chat finds the words when they come back; a private chat has ended.
  if ((text || takesBack) && (box || !composer.isPrivate))
    composer.setText((typed) => {
      const kept = takesBack && last && typed.endsWith(last) ? typed.slice(0, -last.length) : typed
      return text ? withDictated(kept, text) : kept.trimEnd()
    })
  if (!box || !composer.isFocused) return text
  box.focus()
  if (action === 'send' || (sendOnRelease && text)) composer.send()
  return text
}

/** The speech model knows no other language. */
const LISTENING = /^en\b/.test(navigator.language) ? 'Listening.' : 'Listening for English.'

export const dictationHint: Wording = ({ flags }) =>
  flags.dictation === 'listening' && `${LISTENING} Press Stop dictating, or pause for 3 seconds, to finish.`

/** In a desktop window the keys of push-to-talk reach the page only where the system does not hold them for us. */
export function runPushToTalkKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || !shell() || pressedCombo(event) !== 'ctrl+shift+space') return
  event.preventDefault()
  if (!event.repeat) sendWindowEvent(WINDOW_EVENTS.dictate)
}

import { useEffect, useRef } from 'react'
import { TARGETS, USUAL_TARGET } from '../../../common/stories/story.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer, useTyped } from '../composer/state.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, Switcher, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { useEscape } from '../widgets/layers.ts'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import './stories.css'

const LENGTHS = TARGETS.map((seconds) => ({ value: String(seconds), label: `${seconds}s` }))
const VOICES = [
  { value: 'myvoice', label: 'My voice' },
  { value: 'silent', label: 'Silent' },
]

/** The panel in the message box that starts a story video in its chat. */
export function StoryVideoPanel() {
  const { chatId, ensureChat, setFlags, setText, box } = useComposer()
  const typed = useTyped()
  const [wish, setWish, forget] = useKeptState(`story ${chatId}`, {
    /** Null until a topic is written here. So long it is what stands in the message box, where dictated words go. */
    topic: null as string | null,
    fromChat: false,
    targetSeconds: USUAL_TARGET,
    voice: 'myvoice',
    captions: true,
  })
  const change = (fields: Partial<typeof wish>) => setWish({ ...wish, ...fields })
  const { busy, run } = useWork()
  const topicBox = useRef<HTMLTextAreaElement>(null)
  useEffect(() => topicBox.current?.focus(), [])
  // A topic would win over the chat's answer.
  const topic = wish.fromChat ? '' : (wish.topic ?? typed).trim()

  function close() {
    setFlags({ storyOpen: false })
    box.current?.focus()
  }

  useEscape(true, close)

  async function start() {
    const { toast } = useAppStore.getState()
    if (!topic && !wish.fromChat) return toast('Give a topic, or turn on From this chat.', 'bad')
    const order = async () => post('/api/story', { ...wish, topic, chatId: await ensureChat() })
    if (!(await run('start', order))) return
    forget()
    if (topic && wish.topic === null) setText((now) => (now === typed ? '' : now))
    toast('Story video started. The storyboard will appear in this chat.', 'ok')
    close()
  }

  return (
    <form className="stack in-box stories-panel" aria-label="Story video" onSubmit={start}>
      <header>
        <div>
          <h2>Story video</h2>
          <p className="note">
            Type or dictate an idea. Brennic AI writes the script, makes each scene, narrates it in your
            voice, and assembles one captioned video in chat.
          </p>
        </div>
        <ActionButton size="sm" variant="ghost" aria-label="Close story settings" onClick={close}>
          Close
        </ActionButton>
      </header>
      <Field label="Topic">
        <textarea
          ref={topicBox}
          {...textInput(wish.topic ?? typed, (text) => change({ topic: text }))}
          rows={3}
          dir="auto"
          aria-label="Story topic"
          placeholder="e.g. A safety talk about lockout tagout for new hires"
          disabled={wish.fromChat}
        />
      </Field>
      <label className="check">
        <input
          type="checkbox"
          checked={wish.fromChat}
          onChange={() => change({ fromChat: !wish.fromChat })}
        />
        <span>
          From this chat <span className="note">(use the last answer in this chat as the script)</span>
        </span>
      </label>
      <div className="actions gap-x-3 gap-y-1">
        <Switcher
          label="Target length"
          value={String(wish.targetSeconds)}
          options={LENGTHS}
          onChange={(seconds) => change({ targetSeconds: Number(seconds) })}
        />
        <Switcher label="Voice" value={wish.voice} options={VOICES} onChange={(voice) => change({ voice })} />
        <label className="check">
          <input
            type="checkbox"
            checked={wish.captions}
            onChange={() => change({ captions: !wish.captions })}
          />
          Captions
        </label>
      </div>
      <div className="actions gap-x-3 gap-y-1">
        <ActionButton
          type="submit"
          size="sm"
          variant="primary"
          disabled={!!busy || !(topic || wish.fromChat)}
        >
          {busy && <Spinner />}
          {busy ? 'Starting…' : 'Make story video'}
        </ActionButton>
        <span className="note">Any single scene can be remade without redoing the rest.</span>
      </div>
    </form>
  )
}

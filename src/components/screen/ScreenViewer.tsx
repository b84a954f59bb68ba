import { type SubmitEvent, useRef, useState } from 'react'
import type { ScreenUnderstanding } from '../../../common/files.ts'
import { errorText } from '../../../common/text.ts'
import { api } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, inputClass, Switcher } from '../widgets/fields.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { askAbout } from './ask.ts'
import { DrawingLayer } from './DrawingLayer.tsx'
import { Findings, Markers } from './Findings.tsx'
import type { ScreenItem, Stroke, Tool } from './strokes.ts'
import { ViewerTools } from './ViewerTools.tsx'
import './screen.css'

/** Look at screenshots or other pictures, mark them, and ask about one. Closing it drops all that is in it. */
export function ScreenViewer() {
  const { closeScreenViewer: close, toast } = useAppStore.getState()
  const [{ files, chatId }] = useState(() => useAppStore.getState().screenViewer ?? { files: [] })
  const [index, setIndex] = useState(0)
  const [zoom, setZoom] = useState(100)
  const [tool, setTool] = useState<Tool>('none')
  const [strokes, setStrokes] = useState<Stroke[]>([])
  const [understandings, setUnderstandings] = useState<Record<string, ScreenUnderstanding | undefined>>({})
  const [chosen, setChosen] = useState<ScreenItem | null>(null)
  const [question, setQuestion] = useState('')
  const [isLooking, setLooking] = useState(false)
  const [isAsking, setAsking] = useState(false)
  const [error, setError] = useState('')
  const image = useRef<HTMLImageElement>(null)

  const file = files.at(index)
  const findings = { understanding: file && understandings[file.id], chosen, onChoose: setChosen }
  const canAsk = !!file && !!question.trim() && !isAsking

  function clear() {
    setStrokes([])
    setChosen(null)
  }

  async function attempt(setBusy: (isBusy: boolean) => void, work: () => Promise<void>) {
    setError('')
    setBusy(true)
    await work().catch((failure) => setError(errorText(failure)))
    setBusy(false)
  }

  const describe = (prompt: string) =>
    attempt(setLooking, async () => {
      if (!file || findings.understanding) return
      const request = { method: 'POST', body: { fileId: file.id, prompt }, long: true } as const
      const understanding = await api<ScreenUnderstanding>('/api/screen/understand', request)
      setUnderstandings((known) => ({ ...known, [file.id]: understanding }))
    })

  function ask(event: SubmitEvent) {
    event.preventDefault()
    if (!canAsk) return
    void attempt(setAsking, async () => {
      await askAbout({ file, image: image.current!, strokes, chosen }, question.trim(), chatId)
      toast('Sent the screenshot with your question', 'ok')
      close()
    })
  }

  return (
    <ModalDialog open wide title="Screen viewer" onClose={close}>
      <div className="screen-viewer">
        <p className="text-note text-muted">
          Screenshots can contain passwords, tokens and personal data, and Crouton is a stealth model that may
          log prompts. Nothing is sent until you press Describe screen, Find controls or Ask about this.
        </p>
        {files.length > 1 && (
          <Switcher
            label="Screens"
            value={String(index)}
            options={files.map((_, at) => ({ value: String(at), label: `Screen ${at + 1}` }))}
            onChange={(value) => {
              setIndex(Number(value))
              clear()
            }}
          />
        )}
        <ViewerTools
          zoom={zoom}
          onZoom={setZoom}
          tool={tool}
          onTool={setTool}
          onClear={clear}
          canDescribe={!!file && !isLooking}
          onDescribe={describe}
        />
        {isLooking && (
          <p className="check text-muted" role="status">
            <Spinner /> Looking at the screen…
          </p>
        )}
        <ErrorLine text={error} />

        <div className="screen-desk">
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
          <section className="screen-area" aria-label="Picture" tabIndex={0}>
            {file ? (
              <div key={file.id} className="screen-sheet" style={{ width: `${zoom}%` }}>
                <img
                  ref={image}
                  src={fileUrl(file.id)}
                  alt={`Screenshot screen ${index + 1}`}
                  onError={() => setError('That picture could not be loaded.')}
                />
                <DrawingLayer
                  tool={tool}
                  strokes={strokes}
                  onStroke={(stroke) => setStrokes([...strokes, stroke])}
                />
                <Markers {...findings} />
              </div>
            ) : (
              <p className="empty">No screenshot captured.</p>
            )}
          </section>
          <div className="screen-findings">
            <Findings {...findings} />
          </div>
        </div>

        <form className="screen-ask" onSubmit={ask}>
          <Field label="Ask about this">
            <input
              className={inputClass}
              dir="auto"
              autoFocus
              placeholder="What is open? Where is the button?"
              value={question}
              onChange={({ target }) => setQuestion(target.value)}
            />
          </Field>
          <ActionButton type="submit" variant="primary" disabled={!canAsk}>
            {isAsking && <Spinner />}
            {isAsking ? 'Asking…' : 'Ask about this'}
          </ActionButton>
          <ActionButton aria-label="Close screen viewer" onClick={close}>
            Close
          </ActionButton>
        </form>
      </div>
    </ModalDialog>
  )
}

import { useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import type { ScreenUnderstanding } from '../../../common/files.ts'
import { post } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import type { ViewedFile } from '../../store/screen-viewer.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Switcher } from '../widgets/fields.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { AskForm } from './AskForm.tsx'
import { askAbout } from './ask.ts'
import { DrawingLayer } from './DrawingLayer.tsx'
import { Findings, Markers } from './Findings.tsx'
import { PdfViewer } from './PdfViewer.tsx'
import type { ScreenItem, Tool } from './strokes.ts'
import { useFileMarks } from './use-file-marks.ts'
import { ViewerTools } from './ViewerTools.tsx'
import './screen.css'

/** The only page of a picture. */
const PAGE = 1

/** Shows screenshots, other pictures, or one PDF. */
export function ScreenViewer() {
  const [{ files, chatId, draws }] = useState(() => useAppStore.getState().screenViewer ?? { files: [] })
  const firstTool = draws ? 'draw' : 'none'
  if (files[0]?.kind === 'pdf') return <PdfViewer file={files[0]} chatId={chatId} firstTool={firstTool} />
  return <PictureViewer files={files} chatId={chatId} firstTool={firstTool} />
}

interface PictureViewerProps {
  files: ViewedFile[]
  chatId?: string | null
  firstTool: Tool
}

/** Look at pictures, mark them, and ask about one. The marks stay with each picture. */
function PictureViewer({ files, chatId, firstTool }: PictureViewerProps) {
  const { closeScreenViewer: close, toast } = useAppStore.getState()
  const canFind = useAppStore((state) => !isLimitedWebUser(state.web))
  const [index, setIndex] = useState(0)
  const [zoom, setZoom] = useState(100)
  const [tool, setTool] = useState(firstTool)
  const [understandings, setUnderstandings] = useState<Record<string, ScreenUnderstanding | undefined>>({})
  const [chosen, setChosen] = useState<ScreenItem | null>(null)
  const [isLooking, setLooking] = useState(false)
  const [error, setError] = useState('')
  const image = useRef<HTMLImageElement>(null)

  const file = files.at(index)
  const marks = useFileMarks(file?.id ?? '', setError)
  const strokes = marks.on(PAGE)
  const findings = { understanding: file && understandings[file.id], chosen, onChoose: setChosen }

  function clear() {
    marks.clear(PAGE)
    setChosen(null)
  }

  async function describe(prompt: string) {
    setError('')
    if (!file || findings.understanding) return
    setLooking(true)
    const body = { fileId: file.id, prompt }
    await post<ScreenUnderstanding>('/api/screen/understand', body).then(
      (understanding) => setUnderstandings((known) => ({ ...known, [file.id]: understanding })),
      (failure) => setError(errorText(failure)),
    )
    setLooking(false)
  }

  async function ask(question: string) {
    if (!file) return
    const sheet = { name: file.name || 'screenshot.jpg', image: image.current!, strokes, chosen }
    await askAbout(file, [sheet], question, chatId)
    toast('Sent the screenshot with your question', 'ok')
    close()
  }

  return (
    <ModalDialog open wide title="Screen viewer" onClose={close}>
      <div className="screen-viewer">
        <p className="text-note text-muted">
          Screenshots can contain passwords, tokens and personal data, and Crouton is a stealth model that may
          log prompts. Nothing is sent until you press {canFind && 'Describe screen, Find controls or '}Ask
          about this. Marks stay with the picture and go to the model with it.
        </p>
        {files.length > 1 && (
          <Switcher
            label="Screens"
            value={String(index)}
            options={files.map((_, at) => ({ value: String(at), label: `Screen ${at + 1}` }))}
            onChange={(value) => {
              setIndex(Number(value))
              setChosen(null)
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
          onDescribe={canFind ? describe : undefined}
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
                  tool={marks.areLoaded ? tool : 'none'}
                  strokes={strokes}
                  onStroke={(stroke) => marks.add(PAGE, stroke)}
                />
                <Markers {...findings} />
              </div>
            ) : (
              <p className="empty">No screenshot captured.</p>
            )}
          </section>
          {canFind && (
            <div className="screen-findings">
              <Findings {...findings} />
            </div>
          )}
        </div>

        <AskForm
          about={`${files[0]?.id} ${chatId}`}
          isReady={!!file}
          placeholder="What is open? Where is the button?"
          onAsk={ask}
          onError={setError}
          onClose={close}
        />
      </div>
    </ModalDialog>
  )
}

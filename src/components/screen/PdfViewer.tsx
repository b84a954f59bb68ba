import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { fileUrl } from '../../api/launch.ts'
import type { ViewedFile } from '../../store/screen-viewer.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { inputClass } from '../widgets/fields.tsx'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { AskForm } from './AskForm.tsx'
import { askAbout, type Sheet } from './ask.ts'
import { DrawingLayer } from './DrawingLayer.tsx'
import { PdfPages } from './pdf-pages.ts'
import type { Tool } from './strokes.ts'
import { useFileMarks } from './use-file-marks.ts'
import { ViewerTools } from './ViewerTools.tsx'

/** Of how many marked pages a picture goes with a question; the marks of all go in numbers. */
const MAX_PICTURES = 10
/** Pixels, about as wide as the person saw the page when drawing on it. */
const SEEN_WIDTH = 800

interface PdfViewerProps {
  file: ViewedFile
  chatId?: string | null
  firstTool: Tool
}

/** Turn the pages of a PDF, mark them and ask about them. The marks stay with the file. */
export function PdfViewer({ file, chatId, firstTool }: PdfViewerProps) {
  const { closeScreenViewer: close, toast } = useAppStore.getState()
  const [pages] = useState(() => new PdfPages(fileUrl(file.id)))
  const [wanted, setWanted] = useState(1)
  const [pageCount, setPageCount] = useState(0)
  /** The page before stays until the next is drawn. */
  const [shown, setShown] = useState<{ page: number; source: string } | null>(null)
  const [zoom, setZoom] = useState(100)
  const [tool, setTool] = useState(firstTool)
  const [error, setError] = useState('')
  const marks = useFileMarks(file.id, setError)

  useEffect(() => {
    const turned = new AbortController()
    setError('')
    pages
      .draw(wanted, turned.signal)
      .then((drawn) => {
        if (turned.signal.aborted) return
        setPageCount(drawn.pageCount)
        setShown({ page: wanted, source: URL.createObjectURL(drawn.picture) })
      })
      .catch((failure) => {
        if (turned.signal.aborted) return
        setShown(null)
        setError(errorText(failure))
      })
    return () => turned.abort()
  }, [pages, wanted])
  useEffect(() => () => pages.close(), [pages])
  useEffect(() => () => void (shown && URL.revokeObjectURL(shown.source)), [shown])

  async function ask(question: string) {
    await marks.saved()
    const sheets: Sheet[] = []
    // The viewer's own pages are gone when it is closed meanwhile.
    const copies = new PdfPages(fileUrl(file.id))
    try {
      for (const page of marks.pages.slice(0, MAX_PICTURES)) {
        const image = new Image(SEEN_WIDTH)
        image.src = URL.createObjectURL((await copies.draw(page)).picture)
        await image.decode().finally(() => URL.revokeObjectURL(image.src))
        sheets.push({ name: `${file.name} page ${page}.jpg`, image, strokes: marks.on(page) })
      }
    } finally {
      copies.close()
    }
    await askAbout(file, sheets, question, chatId)
    toast('Sent the PDF with your question', 'ok')
    close()
  }

  return (
    <ModalDialog open wide title={file.name} onClose={close}>
      <div className="screen-viewer">
        <p className="text-note text-muted">
          Marks stay with this file and go to the model with it. Nothing is sent until you press Ask about
          this.
        </p>
        <ViewerTools
          zoom={zoom}
          onZoom={setZoom}
          tool={tool}
          onTool={setTool}
          onClear={() => shown && marks.clear(shown.page)}
        >
          {pageCount > 1 && <Pager page={wanted} pageCount={pageCount} onTurn={setWanted} />}
        </ViewerTools>
        <ErrorLine text={error} />
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
        <section key={shown?.page} className="screen-area" aria-label="Page" tabIndex={0}>
          {shown ? (
            <div className="screen-sheet" aria-busy={shown.page !== wanted} style={{ width: `${zoom}%` }}>
              <img src={shown.source} alt={`Page ${shown.page}`} />
              <DrawingLayer
                tool={marks.areLoaded ? tool : 'none'}
                strokes={marks.on(shown.page)}
                onStroke={(stroke) => marks.add(shown.page, stroke)}
              />
            </div>
          ) : (
            !error && <Loading>Opening the PDF…</Loading>
          )}
        </section>
        <AskForm
          about={`${file.id} ${chatId}`}
          isReady
          placeholder="What does this part mean?"
          onAsk={ask}
          onError={setError}
          onClose={close}
        />
      </div>
    </ModalDialog>
  )
}

interface PagerProps {
  page: number
  pageCount: number
  onTurn(page: number): void
}

function Pager({ page, pageCount, onTurn }: PagerProps) {
  return (
    <div className="actions screen-pages" data-steps>
      <IconButton
        icon={ChevronLeft}
        className="flip"
        label="Previous page"
        disabled={page <= 1}
        onClick={() => onTurn(page - 1)}
      />
      <label className="check">
        Page
        <input
          type="number"
          className={inputClass}
          min={1}
          max={pageCount}
          value={page}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => target.validity.valid && target.value && onTurn(target.valueAsNumber)}
        />
        of {pageCount}
      </label>
      <IconButton
        icon={ChevronRight}
        className="flip"
        label="Next page"
        disabled={page >= pageCount}
        onClick={() => onTurn(page + 1)}
      />
    </div>
  )
}

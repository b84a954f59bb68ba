import { Download, FileSpreadsheet, FileText, Presentation } from 'lucide-react'
import { useState } from 'react'
import { type DocumentPart, documentFileName } from '../../../common/documents.ts'
import { post } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import type { PartProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { DocumentHistory } from './DocumentHistory.tsx'
import { DocPreview, SheetPreview, SlidesPreview } from './Previews.tsx'
import { documentSizeText } from './words.ts'
import './documents.css'

const KINDS = {
  docx: { label: 'Word', Icon: FileText, Preview: DocPreview },
  xlsx: { label: 'Excel', Icon: FileSpreadsheet, Preview: SheetPreview },
  pptx: { label: 'Slides', Icon: Presentation, Preview: SlidesPreview },
}

/** A document as it was when the card was posted. It changes nothing itself: edits are asked of the model. */
export function DocumentCard({ part }: PartProps<DocumentPart>) {
  const { id, kind, title, version, summary, size, fileId, path, takenOver, ir } = part.document
  const { label, Icon, Preview } = KINDS[kind]
  const [isHistoryOpen, setHistoryOpen] = useState(false)
  const isAtThisPc = useAppStore((state) => !state.web)
  const fileName = documentFileName(part.document)
  return (
    <section className="card stack documents-card" aria-label={`${title}, version ${version}`}>
      <header>
        <Icon />
        <h3 title={title} dir="auto">
          {title}
        </h3>
        <Badge tone="accent">{label}</Badge>
        <Badge>v{version}</Badge>
      </header>
      <p className="note documents-summary">
        <span title={summary}>{summary}</span>
        <span> · </span>
        {documentSizeText(size)}
      </p>
      {path && (
        <p className="note" title={path}>
          Saved in {path}
        </p>
      )}
      <Preview ir={ir} isOwn={!takenOver} request={(spot) => `Edit ${spot} in ${title}: `} />
      <div className="actions gap-1.5">
        <a className="button sm" href={fileUrl(fileId, fileName)} download={fileName}>
          <Download />
          Download
        </a>
        {isAtThisPc && (
          <ActionButton variant="ghost" size="sm" onClick={() => toastFailure(saveToDownloads(id, version))}>
            Save to Downloads
          </ActionButton>
        )}
        <ActionButton
          variant={isHistoryOpen ? 'soft' : 'ghost'}
          size="sm"
          aria-expanded={isHistoryOpen}
          onClick={() => setHistoryOpen(!isHistoryOpen)}
        >
          History
        </ActionButton>
      </div>
      {isHistoryOpen && <DocumentHistory id={id} />}
    </section>
  )
}

async function saveToDownloads(id: string, version: number): Promise<void> {
  const { path } = await post<{ path: string }>(`/api/documents/${id}/export-file`, { version })
  useAppStore.getState().toast(`Saved to ${path}`, 'ok')
}

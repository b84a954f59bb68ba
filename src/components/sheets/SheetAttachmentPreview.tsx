import { useEffect, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import type { SheetMeta } from '../../../common/sheets.ts'
import type { AttachmentProps } from '../../slots/attachments.ts'
import { AttachmentChip } from '../widgets/AttachmentChip.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { loadSheet } from './load.ts'
import { SheetView } from './SheetView.tsx'
import { counted } from './words.ts'
import './sheets.css'

/** A spreadsheet in a sent message: its chip, how large it is, and the sheet itself on request. */
export function SheetAttachmentPreview({ attachment }: AttachmentProps) {
  const [isOpen, setOpen] = useState(false)
  const { sheet, error } = useSheet(attachment.id)
  const isSheet = !!sheet && (sheet.columns.length > 0 || (sheet.sheets?.length ?? 0) > 1)
  return (
    <div className="sheets-attachment" data-open={isOpen || undefined}>
      <AttachmentChip attachment={attachment} />
      <div className="actions gap-1.5 sheets-bar">
        {error && (
          <span data-tone="bad" className="note" role="alert">
            {error}
          </span>
        )}
        {sheet && !isSheet && (
          <span data-tone="warn" className="note">
            {sheet.warnings.join(' ')}
          </span>
        )}
        {sheet && isSheet && (
          <>
            <span className="note">
              {counted(sheet.totalRows, 'row')} · {counted(sheet.columns.length, 'column')}
            </span>
            <ActionButton size="sm" variant="ghost" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
              {isOpen ? 'Close sheet' : 'Open sheet'}
            </ActionButton>
          </>
        )}
      </div>
      {isOpen && sheet && <SheetView fileId={sheet.fileId} first={sheet} />}
    </div>
  )
}

/** Gives neither sheet nor error while the file loads. */
function useSheet(fileId: string) {
  const [loaded, setLoaded] = useState<{ sheet?: SheetMeta; error?: string }>({})
  useEffect(() => {
    const loading = new AbortController()
    loadSheet(fileId, loading.signal).then(
      (sheet) => loading.signal.aborted || setLoaded({ sheet }),
      (error) => loading.signal.aborted || setLoaded({ error: errorText(error) }),
    )
    return () => {
      loading.abort()
      setLoaded({})
    }
  }, [fileId])
  return loaded
}

import { isSpreadsheetAttachment } from '../../common/sheets.ts'
import { SheetPartView, SheetStep } from '../components/sheets/parts.tsx'
import { attachmentViews } from '../slots/attachments.ts'
import { later } from '../slots/later.ts'
import { belowSteps, partViews } from '../slots/parts.ts'

attachmentViews.add(100, {
  fits: (file) => !!file.id && isSpreadsheetAttachment(file),
  view: later(() => import('../components/sheets/SheetAttachmentPreview.tsx'), 'SheetAttachmentPreview'),
})

partViews.sheet = SheetPartView
belowSteps.add(200, SheetStep)

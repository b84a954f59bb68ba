import { later } from '../slots/later.ts'
import { partViews } from '../slots/parts.ts'

partViews.document = later(() => import('../components/documents/DocumentCard.tsx'), 'DocumentCard')

/** Where tables stand in an answer. What draws them is loaded with the first one. */
import type { SheetPart } from '../../../common/sheets.ts'
import { later } from '../../slots/later.ts'
import type { PartProps, StepProps } from '../../slots/parts.ts'

const TablePart = later(() => import('./TablePart.tsx'), 'TablePart')

export const SheetStep = ({ step: { meta } }: StepProps) =>
  meta?.sheet && <TablePart data={meta.sheet} fileId={meta.exportedFileId} />

export const SheetPartView = ({ part }: PartProps<SheetPart>) => <TablePart data={part.sheet ?? part} />

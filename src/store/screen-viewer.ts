import type { FileMeta } from '../../common/files.ts'
import { onEvents, type Slice } from './state.ts'

/** A picture, unless its kind says that it is a PDF. */
export type ViewedFile = Pick<FileMeta, 'id' | 'name'> & { kind?: string }

interface ScreenViewerSlice {
  /** What the viewer shows; null while it is closed. */
  screenViewer: { files: ViewedFile[]; chatId?: string | null; draws?: boolean } | null
  /** How many marks lie with a file; only of those that were marked since the page was loaded. */
  markCounts: Record<string, number>
  /** Shows stored pictures or one PDF to draw on. The question goes to that chat; without one, to the open chat or a new one. */
  openScreenViewer(files: ViewedFile[], chatId?: string | null): void
  /** Shows one file as `openScreenViewer` does, with the pen in hand. */
  annotateFile(file: ViewedFile, chatId?: string | null): void
  closeScreenViewer(): void
  setMarkCount(fileId: string, count: number): void
}

export const screenViewer: Slice<ScreenViewerSlice> = (set) => ({
  screenViewer: null,
  markCounts: {},
  openScreenViewer: (files, chatId) => set({ screenViewer: { files, chatId } }),
  annotateFile: (file, chatId) => set({ screenViewer: { files: [file], chatId, draws: true } }),
  closeScreenViewer: () => set({ screenViewer: null }),
  setMarkCount: (fileId, count) =>
    set(({ markCounts }) => ({ markCounts: { ...markCounts, [fileId]: count } })),
})

onEvents({
  'file.annotated': ({ fileId, count }, _set, get) => get().setMarkCount(fileId, count),
})

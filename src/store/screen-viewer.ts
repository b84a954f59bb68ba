import type { FileMeta } from '../../common/files.ts'
import type { Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends ScreenViewerSlice {}
}

export type ViewedFile = Pick<FileMeta, 'id' | 'name'>

interface ScreenViewerSlice {
  /** While the viewer is open. */
  screenViewer: { files: ViewedFile[]; chatId?: string | null } | null
  /** Shows stored pictures to draw on. The question goes to that chat; without one, to the open chat or a new one. */
  openScreenViewer(files: ViewedFile[], chatId?: string | null): void
  closeScreenViewer(): void
}

export const screenViewer: Slice<ScreenViewerSlice> = (set) => ({
  screenViewer: null,
  openScreenViewer: (files, chatId) => set({ screenViewer: { files, chatId } }),
  closeScreenViewer: () => set({ screenViewer: null }),
})

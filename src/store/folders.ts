import type { FolderRecord } from '../../common/folders.ts'
import { keepSame } from './lists.ts'
import { atStart, onEvents, type Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends FoldersSlice {}
}

interface FoldersSlice {
  /** They come with the state, and whole with every change. */
  folders: FolderRecord[]
}

atStart({ take: ({ folders }, state) => ({ folders: keepSame(state.folders, folders) }) })
onEvents({ folders: ({ folders }, set) => set({ folders }) })

export const folders: Slice<FoldersSlice> = () => ({ folders: [] })

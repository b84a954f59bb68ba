import type { FolderRecord } from '../../common/folders.ts'
import { keepSame } from './lists.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface FoldersSlice {
  /** The whole list comes with the state and with every change of a folder. */
  folders: FolderRecord[]
}

atStart({ take: ({ folders }, state) => ({ folders: keepSame(state.folders, folders) }) })
onEvents({ folders: ({ folders }, set) => set({ folders }) })

export const folders: Slice<FoldersSlice> = () => ({ folders: [] })

import type { FileIndexStatus } from '../../common/file-index.ts'
import { api } from '../api/client.ts'
import { refresher } from './joined.ts'
import { onEvents, type SetState, type Slice } from './state.ts'

interface FileIndexSlice {
  /** Null until the index has been heard of. */
  fileIndex: FileIndexStatus | null
  refreshFileIndex(): Promise<void>
}

const take = (fileIndex: FileIndexStatus, set: SetState) => set({ fileIndex })
onEvents({ 'fileindex.progress': take, 'fileindex.ready': take, 'fileindex.error': take })

export const fileIndex: Slice<FileIndexSlice> = (set) => ({
  fileIndex: null,
  refreshFileIndex: refresher(async () => take(await api('/api/files/index/status'), set)),
})

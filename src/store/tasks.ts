import type { TaskRecord } from '../../common/tasks/task.ts'
import { listRefresher } from './joined.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface TasksSlice {
  /** The to-dos without the dismissed ones: suggestions first, then by their due time. */
  tasks: TaskRecord[]
  refreshTasks(): Promise<void>
}

atStart({ load: (state) => state.refreshTasks() })
// Comes after every search for to-dos in a chat, too.
onEvents({ 'tasks.updated': (_, __, get) => void get().refreshTasks() })

export const tasks: Slice<TasksSlice> = (set) => ({
  tasks: [],
  refreshTasks: listRefresher(set, 'tasks'),
})

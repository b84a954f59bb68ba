import type { ProjectFields, ProjectRecord } from '../../common/projects.ts'
import { api, post } from '../api/client.ts'
import { listRefresher } from './joined.ts'
import { upsertById } from './lists.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface ProjectsSlice {
  projects: ProjectRecord[]
  /** The project in the sidebar's form, or `NEW_PROJECT`. */
  editingProjectId: string | null
  refreshProjects(): Promise<void>
  startNewProject(): void
  startEditProject(id: string): void
  cancelEditingProject(): void
  /** Saves these fields of a project, of a new one without an id. Closes the form and selects the project. */
  saveProject(project: Partial<ProjectFields> & { id?: string }): Promise<ProjectRecord>
  deleteProject(id: string): Promise<void>
}

const NEW_PROJECT = 'new'

atStart({ load: (state) => state.refreshProjects() })
onEvents({ 'projects.updated': (_, __, get) => void get().refreshProjects() })

export const projects: Slice<ProjectsSlice> = (set, get) => ({
  projects: [],
  editingProjectId: null,

  refreshProjects: listRefresher(set, 'projects'),

  startNewProject: () => set({ editingProjectId: NEW_PROJECT }),
  startEditProject: (id) => set({ editingProjectId: id }),
  cancelEditingProject: () => set({ editingProjectId: null }),

  async saveProject({ id, ...body }) {
    const saved = await (id
      ? api<ProjectRecord>(`/api/projects/${id}`, { method: 'PATCH', body })
      : post<ProjectRecord>('/api/projects', body))
    set(({ projects }) => ({
      projects: upsertById(projects, saved),
      selectedProjectId: saved.id,
      editingProjectId: null,
    }))
    get().toast(`Saved project ${saved.name}`, 'ok')
    return saved
  },

  async deleteProject(id) {
    await api(`/api/projects/${id}`, { method: 'DELETE' })
    set(({ projects, selectedProjectId, editingProjectId }) => ({
      projects: projects.filter((project) => project.id !== id),
      selectedProjectId: selectedProjectId === id ? null : selectedProjectId,
      editingProjectId: editingProjectId === id ? null : editingProjectId,
    }))
    get().toast('Project deleted', 'ok')
  },
})

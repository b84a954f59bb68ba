import { later } from '../../slots/later.ts'
import { NEW_PROJECT } from '../../store/projects.ts'
import { useAppStore } from '../../store/store.ts'

const ProjectForm = later(() => import('./ProjectForm.tsx'), 'ProjectForm')

export function ProjectEditor() {
  const id = useAppStore((state) => state.editingProjectId)
  const project = useAppStore((state) => state.projects.find((project) => project.id === id))
  if (!id) return null
  // Filled anew only for another project, or when this one comes or goes: a reload keeps what was typed.
  return <ProjectForm key={`${id} ${!!project}`} project={project} isNew={id === NEW_PROJECT} />
}

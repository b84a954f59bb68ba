import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'

const ProjectForm = later(() => import('./ProjectForm.tsx'), 'ProjectForm')

export function ProjectEditor() {
  const id = useAppStore((state) => state.editingProjectId)
  const project = useAppStore((state) => state.projects.find((project) => project.id === id))
  if (!id) return null
  // Filled anew only for another project: what was typed stays when this one changes or goes.
  return <ProjectForm key={id} id={id} project={project} />
}

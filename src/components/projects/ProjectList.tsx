import { ChevronDown, ChevronUp, Plus } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useUiText } from '../../i18n/language.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { ProjectRow } from './ProjectRow.tsx'
import './projects.css'

/** More projects would push the chats out of sight. */
const SHOWN = 6

export function ProjectList() {
  const t = useUiText()
  const projects = useAppStore((state) => state.projects)
  const selectedId = useAppStore((state) => state.selectedProjectId)
  const [showsAll, showAll] = useState(false)
  const { startNewProject, setSelectedProject } = useAppStore.getState()
  const latestFirst = useMemo(
    () => projects.toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0)),
    [projects],
  )
  const shown = latestFirst.filter(({ id }, index) => showsAll || index < SHOWN || id === selectedId)
  return (
    <section className="projects-list" aria-label="Projects">
      <header>
        <h2>{t('projects')}</h2>
        <IconButton
          icon={Plus}
          size={16}
          label="New project"
          title={t('newProject')}
          onClick={startNewProject}
        />
      </header>
      {!projects.length && <p className="note px-2 py-1">No projects yet.</p>}
      {shown.map((project) => (
        <ProjectRow
          key={project.id}
          project={project}
          active={project.id === selectedId}
          onSelect={() => setSelectedProject(project.id === selectedId ? null : project.id)}
        />
      ))}
      {projects.length > SHOWN && (
        <button
          type="button"
          className="row text-muted"
          aria-expanded={showsAll}
          onClick={() => showAll(!showsAll)}
        >
          {showsAll ? <ChevronUp /> : <ChevronDown />}
          <span>{showsAll ? 'Show fewer projects' : `Show all ${projects.length} projects`}</span>
        </button>
      )}
    </section>
  )
}

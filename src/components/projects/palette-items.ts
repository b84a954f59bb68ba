import type { PaletteItem } from '../../slots/commands.ts'
import type { AppState } from '../../store/state.ts'

const MAX_PROJECTS = 40

export const projectItems = ({ projects }: AppState): PaletteItem[] =>
  projects.slice(0, MAX_PROJECTS).map(({ id, name, sharing }) => ({
    id: `open-project:${id}`,
    group: 'Projects',
    title: name || 'Untitled project',
    hint: sharing === 'private' ? 'Private project' : 'Org project',
    keywords: `project ${name}`,
    run({ setSelectedProject, setUi }) {
      setSelectedProject(id)
      setUi({ sidebar: true })
    },
  }))

import { ProjectEditor } from '../components/projects/ProjectEditor.tsx'
import { ProjectList } from '../components/projects/ProjectList.tsx'
import { projectItems } from '../components/projects/palette-items.ts'
import { SelectedProject } from '../components/projects/SelectedProject.tsx'
import { paletteLists } from '../slots/commands.ts'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1500, ProjectList)
sidebarSections.add(1700, ProjectEditor)
sidebarSections.add(1900, SelectedProject)
paletteLists.add(400, projectItems)

import { SavedSection } from '../components/bookmarks/SavedSection.tsx'
import { sidebarSections } from '../slots/sidebar.ts'

sidebarSections.add(1850, SavedSection)

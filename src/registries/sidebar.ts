import { Sidebar } from '../components/sidebar/Sidebar.tsx'
import { places } from '../slots/window.ts'

places.sidebar = Sidebar

import { SelectionToolbar } from '../components/selection/SelectionToolbar.tsx'
import { overlays } from '../slots/window.ts'

overlays.add(110, SelectionToolbar)

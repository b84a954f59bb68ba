import { copyCleanly, dragCleanly } from '../components/selection/clean-copy.ts'
import { SelectionToolbar } from '../components/selection/SelectionToolbar.tsx'
import { overlays } from '../slots/window.ts'

overlays.add(110, SelectionToolbar)

document.addEventListener('copy', copyCleanly)
document.addEventListener('dragstart', dragCleanly)

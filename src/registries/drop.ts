import { DropOverlay } from '../components/drop/DropOverlay.tsx'
import { overlays } from '../slots/window.ts'

overlays.add(400, DropOverlay)

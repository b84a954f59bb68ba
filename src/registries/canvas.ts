import { ComingBoard } from '../components/canvas/ComingBoard.tsx'
import { later } from '../slots/later.ts'
import { places } from '../slots/window.ts'

places.canvas = later(() => import('../components/canvas/CanvasBoard.tsx'), 'CanvasBoard', ComingBoard)

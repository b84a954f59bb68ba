import { later } from '../slots/later.ts'
import { places } from '../slots/window.ts'

places.canvas = later(() => import('../components/canvas/CanvasBoard.tsx'), 'CanvasBoard')

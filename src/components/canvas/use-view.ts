import { usePanZoom } from '../widgets/pan-zoom.ts'

const ZOOM = { least: 0.25, step: 0.25, most: 2.5 }

export type View = ReturnType<typeof useView>

export function useView() {
  const view = usePanZoom(ZOOM)
  return { ...view, zoomBy: (steps: number) => view.changeZoom((zoom) => zoom + steps * ZOOM.step) }
}

import { CaptureButton } from '../components/screen/CaptureButton.tsx'
import { controls } from '../slots/composer.ts'
import { dialogs } from '../slots/dialogs.ts'
import { later } from '../slots/later.ts'

dialogs.screenViewer = {
  isOpen: (state) => !!state.screenViewer,
  close: (state) => state.closeScreenViewer(),
  view: later(() => import('../components/screen/ScreenViewer.tsx'), 'ScreenViewer'),
}

controls.add(200, CaptureButton)

import { GalleryButton, openGallery } from '../components/gallery/GalleryButton.tsx'
import { controls, typedCommands } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { panels } from '../slots/panels.ts'

panels.gallery = { view: later(() => import('../components/gallery/GalleryPanel.tsx'), 'GalleryPanel') }

controls.add(1000, GalleryButton)
typedCommands['/gallery'] = openGallery

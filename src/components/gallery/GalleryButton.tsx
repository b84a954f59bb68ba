import { Images } from 'lucide-react'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'

export const openGallery = () => useAppStore.getState().setUi({ right: 'gallery' })

export const GalleryButton = () => (
  <ToolButton
    icon={Images}
    label="Gallery"
    title="Gallery: shared playbooks, personas and prompts"
    onClick={openGallery}
  />
)

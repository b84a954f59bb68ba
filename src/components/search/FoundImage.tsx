import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { ImageDialog } from '../widgets/ImageDialog.tsx'

const close = () => useAppStore.getState().setUi({ foundImage: undefined })

/** A picture that was picked in the search, which has closed by then. */
export function FoundImage() {
  const image = useAppStore((state) => state.ui.foundImage)
  return image && <ImageDialog open onClose={close} source={fileUrl(image.id)} name={image.name} />
}

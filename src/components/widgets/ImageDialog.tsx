import { useState } from 'react'
import { ModalDialog } from './ModalDialog.tsx'
import './attachment.css'

interface ImageDialogProps {
  open: boolean
  onClose(): void
  /** The picture's address in this page, as `fileUrl` gives it; it never leaves the program. */
  source: string
  name: string
}

/** Shows a picture as large as the window allows. */
export function ImageDialog({ open, onClose, source, name }: ImageDialogProps) {
  const [ratio, setRatio] = useState(1)
  return (
    <ModalDialog open={open} onClose={onClose} title={name} wide>
      <div className="large-picture">
        <img
          src={source}
          alt={name}
          // Just as large as the picture, or the ground for what is see-through would show beside it.
          style={{ width: `min(100cqw, ${100 * ratio}cqh)` }}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setRatio(naturalWidth / naturalHeight || 1)
          }
        />
      </div>
    </ModalDialog>
  )
}

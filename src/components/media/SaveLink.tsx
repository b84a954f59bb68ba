import { Download } from 'lucide-react'
import type { FileMeta } from '../../../common/files.ts'
import { fileUrl } from '../../api/launch.ts'

export const SaveLink = ({ file: { id, name } }: { file: FileMeta }) => (
  <a className="button sm ghost media-save" href={fileUrl(id, name)} download={name}>
    <Download />
    Save
  </a>
)

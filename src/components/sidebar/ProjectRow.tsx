import { Folder } from 'lucide-react'
import { dropPlace } from './drag.ts'

interface ProjectRowProps {
  project: { id: string; name: string; sharing: 'org' | 'private' }
  /** Its chats are shown. */
  active: boolean
  onSelect(): void
}

/** One project; a chat that is dropped on it moves there. */
export function ProjectRow({ project: { id, name, sharing }, active, onSelect }: ProjectRowProps) {
  return (
    <div className="project-row" data-drop-target={`project:${id}`} data-drop-label={name} {...dropPlace}>
      <button
        type="button"
        className="row"
        aria-label={`Open project ${name}`}
        aria-current={active || undefined}
        onClick={onSelect}
      >
        <Folder />
        <span>{name}</span>
        {sharing === 'private' && <small>Private</small>}
      </button>
    </div>
  )
}

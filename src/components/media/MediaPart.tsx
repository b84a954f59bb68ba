import { useState } from 'react'
import type { MediaPart as Part } from '../../../common/media/messages.ts'
import { fileUrl } from '../../api/launch.ts'
import type { PartProps } from '../../slots/parts.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ImageDialog } from '../widgets/ImageDialog.tsx'
import { ImageEditor } from './ImageEditor.tsx'
import { SaveLink } from './SaveLink.tsx'
import { VariationCompare } from './VariationCompare.tsx'
import './media.css'

/** A photo, video or voice that the media PC made, and what can be done with it. */
export const MediaPart = ({ part, chatId }: PartProps<Part>) =>
  part.file?.id ? <Made part={part} chatId={chatId} /> : null

function Made({ part, chatId }: { part: Part; chatId?: string }) {
  const { file, kind, engine, pc, prompt, variations = [] } = part
  const [isPromptShown, setPromptShown] = useState(false)
  /** The editor starts afresh with each opening, which has a number of its own. */
  const [editing, setEditing] = useState<{ fileId: string; opening: number }>()
  const isPhoto = kind !== 'video' && kind !== 'audio'
  const canEdit = useAppStore((state) => isPhoto && !isLimitedWebUser(state.web))
  const edit = (fileId: string) => setEditing({ fileId, opening: (editing?.opening ?? 0) + 1 })
  const { annotateFile, openScreenViewer } = useAppStore.getState()
  return (
    <div className="stack media-part">
      {isPhoto ? <Photo part={part} /> : <Player part={part} />}
      <div className="media-facts">
        <span className="note">
          {engine}
          {pc && ` on ${pc}`} · <bdi>{file.name}</bdi>
        </span>
        <div className="media-buttons">
          <SaveLink file={file} />
          {canEdit && (
            <>
              <ActionButton
                size="sm"
                variant="ghost"
                aria-label="Edit this image"
                aria-expanded={!!editing}
                onClick={() => (editing ? setEditing(undefined) : edit(file.id))}
              >
                Edit
              </ActionButton>
              <ActionButton
                size="sm"
                variant="ghost"
                aria-label={`Annotate ${file.name}`}
                onClick={() => annotateFile(file, chatId)}
              >
                Annotate
              </ActionButton>
              <ActionButton
                size="sm"
                variant="ghost"
                aria-label="Ask about this image"
                onClick={() => openScreenViewer([file], chatId)}
              >
                Ask about this
              </ActionButton>
            </>
          )}
          {prompt && (
            <ActionButton
              size="sm"
              variant="ghost"
              aria-expanded={isPromptShown}
              onClick={() => setPromptShown(!isPromptShown)}
            >
              {isPromptShown ? 'Hide prompt' : 'Show rewritten prompt'}
            </ActionButton>
          )}
        </div>
      </div>
      {isPromptShown && (
        <p className="notice text-label whitespace-pre-wrap" dir="auto">
          {prompt}
        </p>
      )}
      {variations.length > 1 && (
        <div className="card">
          <VariationCompare edit={part} onEditSource={canEdit ? edit : undefined} />
        </div>
      )}
      {editing && (
        <ImageEditor
          key={editing.opening}
          sourceFileId={editing.fileId}
          chatId={chatId}
          onClose={() => setEditing(undefined)}
        />
      )}
    </div>
  )
}

/** The shape of the picture, known before the file has come, so that the chat does not jump. */
const shapeOf = ({ width, height }: Part) =>
  width && height ? { aspectRatio: `${width} / ${height}`, '--shape': width / height } : undefined

function Photo({ part }: { part: Part }) {
  const { file, prompt } = part
  const [isLarge, setLarge] = useState(false)
  const source = fileUrl(file.id)
  return (
    <>
      <button type="button" className="media-photo" onClick={() => setLarge(true)}>
        <img
          className="media-made"
          style={shapeOf(part)}
          src={source}
          alt={`AI photo: ${prompt || file.name}`}
        />
      </button>
      <ImageDialog open={isLarge} onClose={() => setLarge(false)} source={source} name={file.name} />
    </>
  )
}

function Player({ part }: { part: Part }) {
  const { id, name } = part.file
  const shared = { src: fileUrl(id), controls: true, preload: 'metadata' }
  return part.kind === 'video' ? (
    <video
      {...shared}
      className="media-made"
      style={shapeOf(part)}
      aria-label={`AI video: ${name}`}
      loop
      playsInline
    />
  ) : (
    <audio {...shared} aria-label={`AI voice: ${name}`} />
  )
}

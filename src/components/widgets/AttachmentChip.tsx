import { File, FileAudio, FileVideo, Image, type LucideIcon, PencilRuler, X } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { FileMeta } from '../../../common/files.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from './buttons.tsx'
import { ImageDialog } from './ImageDialog.tsx'
import './attachment.css'
import { countNoun, factsLine } from '../../../common/text.ts'

/** A stored file, or one that is just being uploaded and has no id yet. */
interface ChipFile extends Pick<FileMeta, 'name' | 'size' | 'chars'> {
  id?: string
  kind?: string
  annotationCount?: number
  /** Which part has been uploaded, from 0 to 1. */
  progress?: number
  error?: string | null
  /** Why models get nothing of the file, or only a part. */
  extractError?: string
}

interface AttachmentChipProps {
  attachment: ChipFile
  onRemove?(): void
  /** Offers "Annotate" for a stored picture or PDF. */
  onAnnotate?(file: { id: string; name: string; kind: string }): void
  /** Further buttons. */
  children?: ReactNode
}

const attachmentKindIcons: Partial<Record<string, LucideIcon>> = {
  image: Image,
  audio: FileAudio,
  video: FileVideo,
}

/** One file of a message, sent or still being written. */
export function AttachmentChip({ attachment, onRemove, onAnnotate, children }: AttachmentChipProps) {
  const { id, name, kind = '', error, extractError } = attachment
  const Icon = attachmentKindIcons[kind] ?? File
  const canAnnotate = onAnnotate && id && (kind === 'image' || kind === 'pdf')
  const newCount = useAppStore(({ markCounts }) => (id ? markCounts[id] : undefined))
  return (
    <div className="attachment" data-tone={error ? 'bad' : extractError && 'warn'}>
      {kind === 'image' && id ? <Thumbnail id={id} name={name} /> : <Icon />}
      <span>
        {id && kind !== 'image' ? (
          <a
            href={fileUrl(id, name)}
            target="_blank"
            rel="noreferrer"
            title={name}
            aria-label={`Open ${name}`}
          >
            {name}
          </a>
        ) : (
          <span title={name}>{name}</span>
        )}
        <small>{describe(attachment, newCount)}</small>
      </span>
      {canAnnotate && (
        <ActionButton
          size="sm"
          variant="ghost"
          icon={PencilRuler}
          aria-label={`Annotate ${name}`}
          title={`Annotate ${name}`}
          onClick={() => onAnnotate({ id, name, kind })}
        >
          Annotate
        </ActionButton>
      )}
      {children}
      {onRemove && <IconButton icon={X} size={14} label={`Remove ${name}`} onClick={onRemove} />}
    </div>
  )
}

function Thumbnail({ id, name }: { id: string; name: string }) {
  const [isOpen, setOpen] = useState(false)
  /** Phones take photos that no browser shows. */
  const [isUnreadable, setUnreadable] = useState(false)
  const source = fileUrl(id)
  if (isUnreadable) return <Image />
  return (
    <>
      <button type="button" className="thumbnail" aria-label={`Show ${name}`} onClick={() => setOpen(true)}>
        <img src={source} alt="" loading="lazy" onError={() => setUnreadable(true)} />
      </button>
      <ImageDialog open={isOpen} onClose={() => setOpen(false)} source={source} name={name} />
    </>
  )
}

function describe(attachment: ChipFile, markCount = attachment.annotationCount): string {
  const { id, kind, size, chars, progress, error, extractError } = attachment
  if (progress !== undefined && progress < 1) return `Uploading ${Math.round(progress * 100)}%`
  const fault = error || extractError
  if (fault) return fault
  if (!id) return 'Reading…'
  const marks = markCount && countNoun(markCount, 'mark')
  const isScan = kind === 'pdf' && chars === 0
  return factsLine(kind, isScan && 'scanned, without text', sizeText(size), marks)
}

/** Bytes. A decimal of a kilobyte says nothing below the one, and nothing any more above the other. */
const SMALL = 100
const LARGE = 1_000_000

const sizeText = (size: number) =>
  size < SMALL ? countNoun(size, 'byte') : `${(size / 1024).toFixed(size > LARGE ? 0 : 1)} KB`

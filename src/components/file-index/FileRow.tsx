import {
  File,
  FileCode,
  FileImage,
  FileText,
  Folder,
  FolderOpen,
  type LucideIcon,
  Paperclip,
} from 'lucide-react'
import { useEffect, useRef } from 'react'
import { localDate } from '../../../common/dates.ts'
import type { EntryKind, FileIndexHit } from '../../../common/file-index.ts'
import { factsLine } from '../../../common/text.ts'
import { dateLocale } from '../../i18n/language.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { formatLocalDate } from '../widgets/date-time.ts'
import { formatBytes } from '../widgets/format.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import { attachFile, excludeFile, openFile, showInFolder } from './actions.ts'

const ICONS: Record<EntryKind, LucideIcon> = {
  document: FileText,
  pdf: FileText,
  image: FileImage,
  code: FileCode,
  folder: Folder,
  other: File,
}

function timeOf(time: number): string {
  if (!time) return ''
  if (localDate(time) !== localDate()) return formatLocalDate(time)
  return new Date(time).toLocaleTimeString(dateLocale(), { hour: 'numeric', minute: '2-digit' })
}

interface FileRowProps {
  hit: FileIndexHit
  isSelected: boolean
  onSelect(): void
}

/** Only the selected row is on the way of the Tab key; the arrows lead to the others. */
export function FileRow({ hit, isSelected, onSelect }: FileRowProps) {
  const { name, path, kind, folder, mtime, size } = hit
  const Icon = ICONS[kind] ?? File
  const facts = factsLine(timeOf(mtime), size && formatBytes(size))
  const doing = (action: (hit: FileIndexHit) => Promise<unknown>) => ({
    tabIndex: isSelected ? 0 : -1,
    onClick: () => toastFailure(action(hit)),
  })

  const own = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (!isSelected) return
    const row = own.current!.parentElement!
    row.scrollIntoView({ block: 'nearest' })
    if (row.parentElement!.contains(document.activeElement)) own.current!.focus()
  }, [isSelected])

  return (
    <li className="file-index-row" aria-current={isSelected}>
      <button
        ref={own}
        type="button"
        className="file-index-name"
        title={path}
        tabIndex={isSelected ? 0 : -1}
        onClick={onSelect}
      >
        <Icon />
        <b>{name}</b>
        <small>
          <span className="file-index-folder">
            <bdi>{folder}</bdi>
          </span>
          {facts && <span>·</span>}
          <span>{facts}</span>
        </small>
      </button>
      <div className="file-index-actions">
        <ActionButton size="sm" variant="ghost" aria-label={`Open ${name}`} {...doing(openFile)}>
          Open
        </ActionButton>
        <IconButton
          icon={FolderOpen}
          label={`Show in folder ${name}`}
          title="Show in folder"
          {...doing(showInFolder)}
        />
        <IconButton
          icon={Paperclip}
          label={`Attach ${name} to chat`}
          title="Attach to chat"
          {...doing(attachFile)}
        />
        {/* "Exclude" is written out, since it cannot be taken back. */}
        <ActionButton
          size="sm"
          variant="ghost"
          aria-label={`Exclude ${name} from Find Files`}
          {...doing(excludeFile)}
        >
          Exclude
        </ActionButton>
      </div>
    </li>
  )
}

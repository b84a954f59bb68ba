import { type GalleryItem, PLAYBOOK_VIEW } from '../../../common/gallery/items.ts'
import { useIsMine } from '../../store/owning.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, type ButtonVariant } from '../widgets/buttons.tsx'
import { Badge } from '../widgets/marks.tsx'
import { SharingBadge } from '../widgets/SharingBadge.tsx'
import type { Work } from '../widgets/work.ts'
import { galleryKindLabels } from './draft.ts'
import { exportItem } from './files.ts'

interface LibraryCardProps {
  item: GalleryItem
  /** Shared by all cards, so that one action runs at a time. */
  work: Work
  onUse(): Promise<void>
  onEdit(): void
}

export function LibraryCard({ item, work, onUse, onEdit }: LibraryCardProps) {
  const { id, kind, title, description, tags, owner, uses, version, visibility } = item
  const { publishGalleryItem, deleteGalleryItem, changeGallery, playbooks, offerUndo } =
    useAppStore.getState()
  const isMine = useIsMine()(item)
  const isPublished = visibility === 'org'

  async function remove(): Promise<void> {
    await deleteGalleryItem(id)
    const isCopy =
      !id.startsWith(PLAYBOOK_VIEW) && playbooks.some((playbook) => playbook.id === item.sourcePlaybookId)
    const said = isCopy ? 'Copy deleted. The playbook itself stays' : 'Deleted from the Gallery'
    offerUndo(said, () => changeGallery('POST', `/${id}/restore`), { kind: 'ok' })
  }

  const action = (verb: string, variant: ButtonVariant, act: () => Promise<unknown>) => (
    <ActionButton
      size="sm"
      variant={variant}
      aria-label={`${verb} ${title}`}
      disabled={!!work.busy}
      onClick={() => work.run(verb, act)}
    >
      {verb}
    </ActionButton>
  )

  return (
    <article className="card stack gallery-card" aria-label={`${title} gallery item`}>
      <header>
        <h4 dir="auto">{title}</h4>
        <Badge>{galleryKindLabels[kind] ?? kind}</Badge>
        <SharingBadge sharing={visibility} />
      </header>
      {description && description !== title && (
        <p className="line-clamp-2" dir="auto">
          {description}
        </p>
      )}
      <small>
        By {owner ?? (isMine ? 'you' : 'the host')} · {uses} uses · v{version}
        {tags.length > 0 && ` · ${tags.map((tag) => `#${tag}`).join(' ')}`}
      </small>
      <div className="actions">
        {action('Use', 'default', onUse)}
        {isMine && (
          <ActionButton size="sm" variant="ghost" aria-label={`Edit ${title}`} onClick={onEdit}>
            Edit
          </ActionButton>
        )}
        {isMine &&
          action(isPublished ? 'Unpublish' : 'Publish', 'ghost', () => publishGalleryItem(id, !isPublished))}
        {action('Export', 'ghost', () => exportItem(item))}
        {isMine && action('Delete', 'danger', remove)}
      </div>
    </article>
  )
}

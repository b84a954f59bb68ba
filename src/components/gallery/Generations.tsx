import { Image, type LucideIcon, Music, Star, Video } from 'lucide-react'
import { memo } from 'react'
import {
  filterGenerations,
  type GenerationFilters,
  type GenerationItem,
  type GenerationKind,
} from '../../../common/gallery/generations.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { Empty, Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Chips, SearchBox, Select } from '../widgets/fields.tsx'
import { Badge } from '../widgets/marks.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const generationTypeFilters = [
  { value: 'all', label: 'All' },
  { value: 'photo', label: 'Photos' },
  { value: 'video', label: 'Videos' },
  { value: 'audio', label: 'Audio' },
  { value: 'favourites', label: '★ Favourites' },
]
const SORTS = [
  { value: 'newest', label: 'Newest' },
  { value: 'oldest', label: 'Oldest' },
  { value: 'largest', label: 'Largest' },
]
const ICONS: Record<GenerationKind, LucideIcon> = { photo: Image, video: Video, audio: Music }
/** For videos too, though their type does not know it yet: hundreds at once hold the window for seconds. */
const LAZY = { loading: 'lazy' } as const

export type Filters = Required<Omit<GenerationFilters, 'favourites'>>

interface GenerationsProps {
  /** Absent until a load has succeeded. */
  items?: GenerationItem[]
  error: string | null
  filters: Filters
  onFilters(filters: Filters): void
  onOpen(item: GenerationItem): void
}

export function Generations({ items, error, filters, onFilters, onOpen }: GenerationsProps) {
  const { q, kind, sort } = filters
  const change = (key: keyof Filters) => (value: string) => onFilters({ ...filters, [key]: value })
  // The list narrows at once; what a wider filter adds comes with the core's answer.
  const shown = items && filterGenerations(items, filters)
  return (
    <section className="stack gallery-section" aria-label="Generations">
      <h3>Generations</h3>
      <SearchBox
        label="Search gallery"
        hint="Search prompt, filename, chat or tag"
        text={q}
        onChange={change('q')}
      />
      <div className="actions gap-0.5 gallery-filters">
        <fieldset className="actions gap-0.5" aria-label="Type filter">
          <Chips options={generationTypeFilters} chosen={kind} onPress={change('kind')} />
        </fieldset>
        <Select label="Sort gallery" options={SORTS} value={sort} onChange={change('sort')} />
      </div>
      {!shown && (error ? <ErrorLine text={error} /> : <Loading>Loading the gallery…</Loading>)}
      <div className="gallery-grid">
        {shown?.map((item) => (
          <GenerationCard key={item.fileId} item={item} onOpen={onOpen} />
        ))}
      </div>
      {shown?.length === 0 &&
        (q || kind !== 'all' ? (
          <Empty title="No results">Try a different search or filter.</Empty>
        ) : (
          <Empty title="Nothing here yet">
            Photos, videos and narrations you make will collect here automatically.
          </Empty>
        ))}
    </section>
  )
}

const GenerationCard = memo(function GenerationCard({
  item,
  onOpen,
}: { item: GenerationItem } & Pick<GenerationsProps, 'onOpen'>) {
  const { name, kind, createdAt, prompt } = item
  const Icon = ICONS[kind]
  return (
    <div className="card gallery-tile">
      <button type="button" aria-label={`Open ${name}`} data-file={item.fileId} onClick={() => onOpen(item)}>
        <span className="gallery-picture">
          <Picture {...item} />
        </span>
        <span className="truncate font-medium">{name}</span>
        <small className="gallery-made">
          <span>
            <Icon /> {kind}
          </span>
          <span>{formatLocalDateTime(createdAt)}</span>
        </small>
        {prompt && (
          <small className="line-clamp-2" dir="auto">
            {prompt}
          </small>
        )}
      </button>
      <FavouriteButton item={item} />
    </div>
  )
})

function Picture({ fileId, kind, name, missing }: GenerationItem) {
  if (missing) return <Badge tone="warn">File missing</Badge>
  if (kind === 'audio') return <Music />
  if (kind === 'video') return <video {...LAZY} src={fileUrl(fileId)} muted playsInline preload="metadata" />
  return <img {...LAZY} src={fileUrl(fileId)} alt={name} />
}

export function FavouriteButton({
  item,
  onChanged,
}: {
  item: GenerationItem
  onChanged?(item: GenerationItem): void
}) {
  const { fileId, favourite } = item
  const { changeGallery } = useAppStore.getState()
  const toggle = () =>
    changeGallery<GenerationItem>('POST', `/${fileId}/favourite`, { favourite: !favourite })
  return (
    <IconButton
      icon={Star}
      className="gallery-star"
      label={favourite ? 'Remove favourite' : 'Add favourite'}
      active={favourite}
      onClick={() => toastFailure(toggle().then(onChanged))}
    />
  )
}

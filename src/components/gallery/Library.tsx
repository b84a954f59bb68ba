import { useState } from 'react'
import { type GalleryItem, itemMentions } from '../../../common/gallery/items.ts'
import { useIsMine } from '../../store/owning.ts'
import { useAppStore } from '../../store/store.ts'
import { Empty, Loading } from '../widgets/Empty.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Chips, SearchBox, Select, Switcher, tagOptions } from '../widgets/fields.tsx'
import { useWork } from '../widgets/work.ts'
import { KINDS } from './draft.ts'
import { apply } from './into-chat.ts'
import { LibraryCard } from './LibraryCard.tsx'
import { PromptFillDialog, type PromptUse } from './PromptFillDialog.tsx'

const galleryKindFilters = [{ value: '', label: 'All' }, ...KINDS]
const SCOPES = [
  { value: 'mine', label: 'Mine' },
  { value: 'org', label: 'Org' },
  { value: 'all', label: 'All' },
]

/** How many items show before somebody searches: the generations stand below, and must stay in reach. */
const FIRST = 5

interface LibraryProps {
  /** Absent while the first load runs. */
  items?: GalleryItem[]
  error: string | null
  /** One text searches both sections of the panel. */
  search: string
  onSearch(text: string): void
  onEdit(item: GalleryItem): void
}

export function Library({ items, error, search, onSearch, onEdit }: LibraryProps) {
  const [kind, setKind] = useState('')
  const [scope, setScope] = useState('all')
  const [chosenTag, setTag] = useState('')
  const [showsAll, showAll] = useState(false)
  const [filled, setFilled] = useState<PromptUse | null>(null)
  const isMine = useIsMine()
  const work = useWork()

  async function take({ id }: GalleryItem): Promise<void> {
    const { takeGalleryItem: countUse } = useAppStore.getState()
    const use = await countUse(id)
    if (use.kind === 'prompt' && use.variables.length) setFilled(use)
    else await apply(use)
  }

  const tags = tagOptions(items ?? [])
  const tag = tags.some(({ value }) => value === chosenTag) ? chosenTag : ''
  const found = items?.filter(
    (item) =>
      (!kind || item.kind === kind) && (!tag || item.tags.includes(tag)) && itemMentions(item, search),
  )
  const inScope = found?.filter((item) =>
    scope === 'org' ? item.visibility === 'org' : scope === 'all' || isMine(item),
  )
  const count = inScope?.length ?? 0
  const first = search.trim() ? count : FIRST

  return (
    <section className="stack gallery-section" aria-label="Library">
      <h3>Library</h3>
      <SearchBox
        label="Search the Gallery"
        hint="Search titles, descriptions and tags"
        text={search}
        onChange={onSearch}
      />
      <fieldset className="actions gap-0.5" aria-label="Kind filter">
        <Chips options={galleryKindFilters} chosen={kind} onPress={setKind} />
      </fieldset>
      <div className="actions gap-0.5 gallery-filters">
        <Switcher label="Scope" options={SCOPES} value={scope} onChange={setScope} />
        <Select label="Tag filter" options={tags} value={tag} onChange={setTag} />
      </div>
      <ErrorLine text={error} />
      {!items && !error && <Loading>Loading the Gallery…</Loading>}
      {inScope?.slice(0, showsAll ? count : first).map((item) => (
        <LibraryCard
          key={item.id}
          item={item}
          work={work}
          onUse={() => take(item)}
          onEdit={() => onEdit(item)}
        />
      ))}
      {count > first && (
        <button type="button" className="link justify-self-start" onClick={() => showAll(!showsAll)}>
          {showsAll ? 'Show fewer' : `Show all (${count})`}
        </button>
      )}
      {!!items?.length && !count && (
        <Empty title="No items match">Try another search, kind, tag or scope.</Empty>
      )}
      {items?.length === 0 && (
        <Empty title="Nothing here yet">
          Save a playbook, persona or prompt, then Use it in any chat. Existing playbooks already show up
          here.
        </Empty>
      )}
      {filled && <PromptFillDialog use={filled} onClose={() => setFilled(null)} />}
    </section>
  )
}

import { Download } from 'lucide-react'
import { useEffect, useState } from 'react'
import { filterMemories, type MemoryFilter } from '../../../common/memory.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { type Option, SearchBox, Select } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { MemoryCard } from './MemoryCard.tsx'
import { NewMemory } from './NewMemory.tsx'
import './memory.css'

const memoryFilters: (Option & MemoryFilter)[] = [
  { value: 'all', label: 'All' },
  { value: 'active', label: 'Active', status: 'active' },
  { value: 'draft', label: 'Drafts', status: 'draft' },
  { value: 'paused', label: 'Paused', status: 'paused' },
  { value: 'global', label: 'Global', scope: 'global' },
  { value: 'project', label: 'Project', scope: 'project' },
]

const exportMemories = async () => download('memories.md', await api<string>('/api/memory/export'))

/** Where the person reviews what the assistant remembers. */
export function MemoryCenter() {
  const { memories, counts } = useAppStore((state) => state.memory)
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState('all')
  const [editedId, setEditedId] = useState<string | null>(null)
  const work = useWork()
  useEffect(() => void useAppStore.getState().refreshMemory(), [])

  const shown = filterMemories(memories, { ...memoryFilters.find(({ value }) => value === filter), search })
  return (
    <section className="section memory" aria-label="Memory Center">
      <header className="stack">
        <div className="actions items-end memory-bar">
          <SearchBox
            label="Search memories"
            hint="Search memories or source chat"
            text={search}
            onChange={setSearch}
          />
          <Select label="Filter memories" options={memoryFilters} value={filter} onChange={setFilter} />
          <ActionButton
            icon={Download}
            aria-label="Export memories"
            onClick={() => toastFailure(exportMemories())}
          >
            Export
          </ActionButton>
        </div>
        <p className="note" role="status">
          {counts.total} total · {counts.active} active · {counts.drafts} drafts · {counts.paused} paused
        </p>
      </header>
      <NewMemory work={work} />
      {shown.length ? (
        <ul className="stack memory-list" aria-label="Memories">
          {shown.map((entry) => (
            <MemoryCard
              key={entry.id}
              entry={entry}
              work={work}
              isEdited={entry.id === editedId}
              setEdited={(isEdited) => setEditedId(isEdited ? entry.id : null)}
            />
          ))}
        </ul>
      ) : (
        <p className="empty">No memories match.</p>
      )}
    </section>
  )
}

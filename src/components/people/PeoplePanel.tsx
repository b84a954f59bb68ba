import { Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { type PersonProfile, searchPeople, standingOf } from '../../../common/people/person.ts'
import { useAppStore } from '../../store/store.ts'
import { moveAmongRows } from '../widgets/arrow-keys.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDate } from '../widgets/date-time.ts'
import { Empty } from '../widgets/Empty.tsx'
import { SearchBox } from '../widgets/fields.tsx'
import { Badge } from '../widgets/marks.tsx'
import { SidePanel } from '../widgets/SidePanel.tsx'
import { useWork } from '../widgets/work.ts'
import { Initials } from './Initials.tsx'
import { OneLineForm } from './OneLineForm.tsx'
import { Profile } from './Profile.tsx'
import './people.css'

export function PeoplePanel() {
  const people = useAppStore((state) => state.people)
  const isLoaded = useAppStore((state) => state.peopleLoaded)
  const open = useAppStore((state) => state.people.find(({ id }) => id === state.selectedPersonId))
  const [search, setSearch] = useState('')
  const [isAdding, setAdding] = useState(false)
  const work = useWork()
  useEffect(() => void useAppStore.getState().refreshPeople(), [])

  async function add(name: string): Promise<boolean> {
    const isAdded = await work.run('add', () => useAppStore.getState().addPerson(name), 'Person added')
    if (isAdded) setAdding(false)
    return isAdded
  }

  const found = searchPeople(people, search)
  return (
    <SidePanel
      title="People"
      className="people"
      badge={isLoaded && <Badge>{people.length}</Badge>}
      closeLabel="Close People panel"
      actions={
        <ActionButton
          size="sm"
          variant="soft"
          icon={Plus}
          aria-expanded={isAdding}
          onClick={() => setAdding(!isAdding)}
        >
          Add person
        </ActionButton>
      }
    >
      <SearchBox label="Search people" text={search} onChange={setSearch} />
      {isAdding && (
        <OneLineForm
          autoFocus
          keptAs="new-person"
          aria-label="New person name"
          placeholder="Full name"
          verb="Save"
          isBusy={!!work.busy}
          onSave={add}
        />
      )}
      <div className="people-panes">
        <nav aria-label="Remembered people" onKeyDown={moveAmongRows}>
          {found.map((person) => (
            <PersonRow key={person.id} person={person} isOpen={person === open} />
          ))}
          {isLoaded && !people.length && <Empty title="No people yet.">Add someone to remember them.</Empty>}
          {!!people.length && !found.length && (
            <Empty title="No people match.">Try another name or role.</Empty>
          )}
        </nav>
        {open ? (
          <Profile key={open.id} person={open} work={work} />
        ) : (
          <p className="empty">Select a person to see their profile, or add a new one.</p>
        )}
      </div>
    </SidePanel>
  )
}

function PersonRow({ person, isOpen }: { person: PersonProfile; isOpen: boolean }) {
  const { id, name, displayName, lastSeenAt } = person
  return (
    <button
      type="button"
      className="row"
      aria-label={`Open ${name}`}
      title={displayName}
      aria-current={isOpen}
      onClick={() => useAppStore.getState().setSelectedPerson(id)}
    >
      <Initials name={name} />
      <span>
        {displayName}
        <small>{standingOf(person)[0] ?? '—'}</small>
        {!!lastSeenAt && <small>seen {formatLocalDate(lastSeenAt)}</small>}
      </span>
    </button>
  )
}

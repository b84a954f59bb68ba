import { Upload, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { holdsWords } from '../../../common/words.ts'
import { useIsMine } from '../../store/owning.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Switcher, textInput } from '../widgets/fields.tsx'
import { ImportForm } from './ImportForm.tsx'
import { PlaybookCard } from './PlaybookCard.tsx'
import { PlaybookDraftCard } from './PlaybookDraftCard.tsx'
import { PlaybookForm } from './PlaybookForm.tsx'
import './playbooks.css'

const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'mine', label: 'Mine' },
  { value: 'org', label: 'Org' },
]

export function PlaybookLibrary() {
  const playbooks = useAppStore((state) => state.playbooks)
  const isMine = useIsMine()
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState('all')
  const [isImporting, setImporting] = useState(false)
  const [editedId, setEditedId] = useState<string | null>(null)
  const [askedId, setAskedId] = useState<string | null>(null)
  useEffect(() => void useAppStore.getState().refreshPlaybooks(), [])

  const listed = playbooks
    .filter((playbook) => filter !== 'mine' || isMine(playbook))
    .filter((playbook) => filter !== 'org' || playbook.sharing === 'org')
    .filter(({ title, task, keywords, steps, notes }) =>
      holdsWords([title, task, ...keywords, ...steps, notes].join(' '), search),
    )

  return (
    <div className="stack playbooks">
      <p>
        Every workflow Brennic AI learns as a card. Run it in one click, or share it so your team stops
        repeating the same steps.
      </p>
      <div className="flex items-center gap-1.5">
        <input
          {...textInput(search, setSearch)}
          aria-label="Search playbooks"
          placeholder="Search title, task, keywords, steps"
        />
        {search && <IconButton icon={X} label="Clear search" onClick={() => setSearch('')} />}
      </div>
      <div className="actions justify-between">
        <Switcher label="Sharing filter" options={FILTERS} value={filter} onChange={setFilter} />
        <ActionButton
          size="sm"
          variant="ghost"
          icon={Upload}
          aria-label="Import playbook"
          aria-expanded={isImporting}
          onClick={() => setImporting(!isImporting)}
        >
          Import
        </ActionButton>
      </div>
      <ImportForm isOpen={isImporting} onClose={() => setImporting(false)} />
      {listed.map((playbook) =>
        playbook.id === editedId ? (
          <PlaybookForm key={playbook.id} playbook={playbook} onClose={() => setEditedId(null)} />
        ) : playbook.isDraft ? (
          <PlaybookDraftCard key={playbook.id} playbook={playbook} onEdit={() => setEditedId(playbook.id)} />
        ) : (
          <PlaybookCard
            key={playbook.id}
            playbook={playbook}
            isMine={isMine(playbook)}
            isAsking={playbook.id === askedId}
            onAsk={(isAsking) => setAskedId(isAsking ? playbook.id : null)}
            onEdit={() => setEditedId(playbook.id)}
          />
        ),
      )}
      {!listed.length && <Nothing isFiltered={!!search.trim() || filter !== 'all'} />}
    </div>
  )
}

function Nothing({ isFiltered }: { isFiltered: boolean }) {
  if (isFiltered) return <p>No playbooks match that search. Try a different word, or clear the filter.</p>
  return (
    <>
      <p>
        No playbooks yet. When you ask Brennic AI to do a multi-step task and it finds a direct path, it saves
        it with save_playbook — then it will show up here so you can run or share it.
      </p>
      <p>Say, “remember these steps as a playbook” after a task, or import a .md file above.</p>
    </>
  )
}

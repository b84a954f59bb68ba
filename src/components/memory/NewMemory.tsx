import { useState } from 'react'
import type { MemoryEntry } from '../../../common/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, Select, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { Spinner } from '../widgets/marks.tsx'
import type { Work } from '../widgets/work.ts'

type Scope = MemoryEntry['scope']

const SCOPES = [
  { value: 'global', label: 'Global' },
  { value: 'project', label: 'Project' },
]

export function NewMemory({ work: { busy, run } }: { work: Work }) {
  const projects = useAppStore((state) => state.projects)
  const [text, setText] = useKeptState('new-memory', '')
  const [scope, setScope] = useState<Scope>('global')
  const [projectId, setProjectId] = useState('')

  async function add() {
    const memory = { text: text.trim(), scope, projectId: (scope === 'project' && projectId) || null }
    const save = async () => {
      // No chat would ever use it.
      if (scope === 'project' && !projectId) throw new Error('Choose a project.')
      await useAppStore.getState().addMemory(memory)
    }
    if (await run('add', save, 'Memory saved')) setText((now) => (now === text ? '' : now))
  }

  return (
    <form className="card stack memory-card" aria-label="Add a memory" onSubmit={add}>
      <h3>Add a memory</h3>
      <Field label="Memory text">
        <textarea
          {...textInput(text, setText)}
          rows={2}
          dir="auto"
          aria-label="New memory text"
          placeholder="e.g. Prefers estimates in feet and inches"
        />
      </Field>
      <div className="actions items-end memory-choices">
        <Field label="Scope">
          <Select
            label="New memory scope"
            options={SCOPES}
            value={scope}
            onChange={(value) => setScope(value as Scope)}
          />
        </Field>
        {scope === 'project' && (
          <Field label="Project">
            <Select
              label="New memory project"
              options={[
                { value: '', label: 'Choose a project' },
                ...projects.map(({ id, name }) => ({ value: id, label: name })),
              ]}
              value={projectId}
              onChange={setProjectId}
            />
          </Field>
        )}
        <ActionButton type="submit" variant="primary" disabled={!text.trim() || !!busy}>
          {busy === 'add' && <Spinner />}
          {busy === 'add' ? 'Saving…' : 'Add memory'}
        </ActionButton>
      </div>
    </form>
  )
}

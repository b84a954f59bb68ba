import { Plus } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { SignupItem } from '../../../common/signups.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Empty, Loading } from '../widgets/Empty.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { SignupCard } from './SignupCard.tsx'
import { type NewSignup, SignupForm } from './SignupForm.tsx'
import './signups.css'

/** The sites that still need an account. It reads the queue when it is shown, and after each of its actions. */
export function SignupQueuePanel() {
  const [items, setItems] = useState<SignupItem[]>()
  const [isAdding, setAdding] = useState(false)
  const [removingId, setRemovingId] = useState<string>()
  const addButton = useRef<HTMLButtonElement>(null)

  async function load() {
    await toastFailure(api<SignupItem[]>('/api/signups').then(setItems))
    setItems((known) => known ?? [])
  }
  const loadOnce = useEffectEvent(load)
  useEffect(() => void loadOnce(), [])

  /** Changes the queue, and gives whether that succeeded. */
  async function change(path: string, body: object, told: string): Promise<boolean> {
    if (!(await toastFailure(post(`/api/signups${path}`, body)))) return false
    useAppStore.getState().toast(told, 'ok')
    await load()
    return true
  }
  function closeForm() {
    setAdding(false)
    addButton.current?.focus()
  }
  const add = (signup: NewSignup) => change('', signup, 'Added to the sign-up queue')
  async function remove({ id, site }: SignupItem) {
    if (await change(`/${id}/remove`, {}, `Removed ${site}`)) addButton.current?.focus()
  }

  return (
    <section className="stack signups-queue" aria-label="Sign-up queue">
      <header>
        <div>
          <h2>Sign-up queue</h2>
          <p className="note">sites that need an account</p>
        </div>
        <ActionButton
          ref={addButton}
          size="sm"
          variant="soft"
          icon={Plus}
          aria-label={isAdding ? 'Close add a site form' : 'Add a site'}
          aria-expanded={isAdding}
          onClick={() => setAdding(!isAdding)}
        >
          Add a site
        </ActionButton>
      </header>
      <SignupForm isOpen={isAdding} onSave={add} onClose={closeForm} />
      {!items && <Loading>Loading the queue…</Loading>}
      {items?.length === 0 && (
        <Empty title="No sites in the queue yet">Use Add a site to list a site that needs an account.</Empty>
      )}
      {items?.map((item) => (
        <SignupCard
          key={item.id}
          item={item}
          isRemoving={item.id === removingId}
          onRemoving={(asks) => setRemovingId(asks ? item.id : undefined)}
          onRemove={() => remove(item)}
          onStart={() => change(`/${item.id}/start`, {}, `Started sign-up for ${item.site}`)}
        />
      ))}
    </section>
  )
}

import { Pencil, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { BLANK_PAGE, type BrowserIdentity, ME, NOBODY, type TabState } from '../../../common/browser.ts'
import { api, post } from '../../api/client.ts'
import { useUiText } from '../../i18n/language.ts'
import { browserStartSections } from '../../slots/browser.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Entries } from '../widgets/Entries.tsx'
import { Field, Select, textInput } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { useWork } from '../widgets/work.ts'
import { type EditedIdentity, IdentityEditor } from './IdentityEditor.tsx'
import { enterPage } from './keyboard.ts'
import { ADDRESS_HINT } from './Toolbar.tsx'

type Choice = Pick<BrowserIdentity, 'id' | 'name'> & EditedIdentity

const BUILT_IN: Choice[] = [ME, NOBODY]

/** The built-in identities can be chosen even when the list does not load. */
const readIdentities = () =>
  api<{ identities: Choice[] }>('/api/identities').then(
    ({ identities }) => identities,
    () => BUILT_IN,
  )

/** What stands in the page's place: whom to sign in as, and the tabs that are open. */
export function StartView() {
  const t = useUiText()
  const tabs = useAppStore((state) => state.browser.tabs)
  return (
    <section className="browser-start" aria-label="Browser start view">
      <OpenBrowser />
      <section className="card" aria-label="Open sessions">
        <header>
          <h2>{t('openSessions')}</h2>
          <p className="browser-note">
            Each session keeps its own sign-ins. Open one to watch it, or end it to close it.
          </p>
        </header>
        {tabs.map((tab) => (
          <Session key={tab.id} tab={tab} />
        ))}
        {!tabs.length && <p className="empty">No open sessions yet. Open a browser above.</p>}
      </section>
      <Entries of={browserStartSections} />
      {!tabs.length && (
        <p className="empty">
          DADUV Browser: a real browser the assistant and agents can use. Sign in to sites here once and they
          stay signed in.
        </p>
      )}
    </section>
  )
}

function OpenBrowser() {
  const t = useUiText()
  const [identities, setIdentities] = useState(BUILT_IN)
  const [chosenId, setChosenId] = useState(ME.id)
  const [address, setAddress] = useState('')
  const { busy, run } = useWork()
  const [edited, setEdited] = useState<EditedIdentity>()
  const chosen = identities.find(({ id }) => id === chosenId) ?? identities[0]
  useEffect(() => void readIdentities().then(setIdentities), [])

  const open = () =>
    run('open', async () => {
      await useAppStore.getState().openBrowser(address.trim() || BLANK_PAGE, chosen.id)
      // An empty tab waits for its address.
      if (address.trim()) enterPage()
    })
  async function choose(savedId: string) {
    setEdited(undefined)
    setIdentities(await readIdentities())
    setChosenId(savedId)
  }

  return (
    <>
      <form className="card" aria-label="Open a browser" onSubmit={open}>
        <header>
          <h2>{t('openBrowser')}</h2>
          <p className="browser-note">
            Choose who to sign in as, type where to start, then open the browser.
          </p>
        </header>
        <Field label={t('signInAs')}>
          <Select
            value={chosen.id}
            onChange={setChosenId}
            options={identities.map(({ id, name }) => ({ value: id, label: name }))}
          />
        </Field>
        <Field label={t('startAt')}>
          <input {...textInput(address, setAddress)} placeholder={ADDRESS_HINT} spellCheck={false} />
        </Field>
        <div className="actions">
          <ActionButton type="submit" variant={edited ? 'default' : 'primary'} disabled={!!busy}>
            {t('openBrowser')}
          </ActionButton>
          <ActionButton icon={Plus} onClick={() => setEdited({})}>
            Add identity
          </ActionButton>
          {!BUILT_IN.some(({ id }) => id === chosen.id) && (
            <ActionButton icon={Pencil} aria-label="Edit this identity" onClick={() => setEdited(chosen)}>
              Edit
            </ActionButton>
          )}
        </div>
      </form>
      {edited && (
        <IdentityEditor
          key={edited.id}
          identity={edited}
          onSaved={choose}
          onCancel={() => setEdited(undefined)}
        />
      )}
    </>
  )
}

function Session({ tab: { id, title, url, identity, owner } }: { tab: TabState }) {
  const { commandBrowser } = useAppStore.getState()
  const name = title || url || 'Untitled'
  return (
    <div className="browser-session">
      <div>
        <p>{name}</p>
        <p className="browser-note browser-whose">
          Signed in as: {identity.name} · Driven by: {owner ?? 'You'}
        </p>
        <p className="browser-note">{url}</p>
      </div>
      <ActionButton
        size="sm"
        aria-label={`Open session ${name}`}
        onClick={() => toastFailure(commandBrowser({ action: 'switch', tabId: id }))}
      >
        Open
      </ActionButton>
      <ActionButton
        size="sm"
        variant="danger"
        aria-label={`End session ${name}`}
        onClick={() => toastFailure(post(`/api/browser/sessions/${id}/end`))}
      >
        End
      </ActionButton>
    </div>
  )
}

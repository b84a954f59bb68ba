import { ArrowLeft } from 'lucide-react'
import { DEFAULT_SITE_PAGES, DEFAULT_SITE_TEMPLATE, siteTemplates } from '../../../common/sites.ts'
import type { SiteRequest } from '../../store/sites.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, flipped, inputClass, textInput } from '../widgets/fields.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import type { SiteWork } from './site-work.ts'

const sitePageChoices = [...DEFAULT_SITE_PAGES, 'Services', 'Pricing', 'Gallery']

export const FIRST_REQUEST: SiteRequest = {
  name: '',
  goal: '',
  template: DEFAULT_SITE_TEMPLATE,
  color: '#2f5bff',
  pages: DEFAULT_SITE_PAGES,
}

interface NewSiteFormProps {
  /** The panel holds it, so that it outlasts a look at the list. */
  request: SiteRequest
  onChange(change: (request: SiteRequest) => SiteRequest): void
  work: SiteWork
  onClose(): void
}

export function NewSiteForm({ request, onChange, work, onClose }: NewSiteFormProps) {
  const { name, goal, template, color, pages } = request
  const isBuilding = work.isBusy('build')
  const set = (fields: Partial<SiteRequest>) => onChange((request) => ({ ...request, ...fields }))
  const togglePage = (page: string) => set({ pages: flipped(pages, page) })

  function build(): void {
    const { buildSite, toast } = useAppStore.getState()
    if (!name.trim() || !goal.trim())
      return void toast('Give the site a name and a one-sentence goal.', 'bad')
    void work.run('build', async () => {
      const site = await buildSite({ ...request, name: name.trim(), goal: goal.trim() })
      onClose()
      set({ name: '', goal: '' })
      return `Built "${site.name}". Preview is ready.`
    })
  }

  return (
    <aside className="side sites" aria-label="New site" tabIndex={-1}>
      <PanelHeader
        title="New site"
        before={<IconButton icon={ArrowLeft} className="flip" label="Back to sites" onClick={onClose} />}
      />
      <form className="section sites-form" onSubmit={build}>
        <Field label="Site name">
          <input
            autoFocus
            {...textInput(name, (text) => set({ name: text }))}
            aria-label="Site name"
            placeholder="e.g. Riverbend Plumbing"
          />
        </Field>
        <Field label="Goal in one sentence" hint="Describe the business once. The page is built from this.">
          <textarea
            {...textInput(goal, (text) => set({ goal: text }))}
            rows={3}
            aria-label="Site goal"
            placeholder="e.g. A local plumbing company that wants quote requests from homeowners."
          />
        </Field>
        <Toggles
          label="Template"
          of={siteTemplates}
          on={[template]}
          onPress={(template) => set({ template })}
        />
        <Field label="Brand colour">
          <input
            type="color"
            className={`${inputClass} sites-colour`}
            aria-label="Brand colour"
            value={color}
            onChange={(event) => set({ color: event.target.value })}
          />
        </Field>
        <Toggles label="Pages / sections" of={sitePageChoices} on={pages} onPress={togglePage} />
        <ErrorLine text={work.error} />
        {isBuilding && (
          <p role="status" className="sites-note">
            <Spinner />
            The page is being written. That may take some minutes, and you can go on with something else.
          </p>
        )}
        <ActionButton type="submit" variant="primary" disabled={isBuilding}>
          {isBuilding ? 'Building…' : 'Build site'}
        </ActionButton>
      </form>
    </aside>
  )
}

interface TogglesProps {
  label: string
  of: string[]
  on: string[]
  onPress(choice: string): void
}

function Toggles({ label, of: choices, on, onPress }: TogglesProps) {
  return (
    <fieldset className="sites-toggles">
      <legend>{label}</legend>
      <div className="actions">
        {choices.map((choice) => (
          <ActionButton
            key={choice}
            size="sm"
            variant={on.includes(choice) ? 'soft' : 'default'}
            aria-pressed={on.includes(choice)}
            onClick={() => onPress(choice)}
          >
            {choice}
          </ActionButton>
        ))}
      </div>
    </fieldset>
  )
}

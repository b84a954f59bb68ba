import { type ComponentProps, useId, useState } from 'react'
import { chatModes, starterForMode } from '../../../common/chats/modes.ts'
import { errorText } from '../../../common/errors.ts'
import type { PromptTemplate, StarterMode, TemplateFields } from '../../../common/prompt-library/template.ts'
import { extractVariables, placeholderOf, renderTemplate } from '../../../common/prompt-library/variables.ts'
import { splitAt } from '../../../common/text.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, Select, SwitchRow, textInput } from '../widgets/fields.tsx'
import { formTexts } from '../widgets/form-texts.ts'
import type { Values } from './TemplateFillForm.tsx'

const SCOPES = [
  { value: 'private', label: 'Private (only me)' },
  { value: 'org', label: 'Org (everyone in my org)' },
]
export const MODE_LABELS: Record<StarterMode, string> = {
  chat: 'Chat',
  swarm: 'Swarm',
  fanout: 'Fan out',
  tournament: 'Tournament',
  focus: 'Focus group',
}
const MODES = Object.entries(MODE_LABELS).map(([value, label]) => ({ value, label }))
const HOST_MODES = chatModes.filter(({ hostOnly }) => hostOnly).map(({ id }) => id)

export interface TemplateForm extends Omit<TemplateFields, 'tags' | 'projectId'> {
  /** Absent for a new template. */
  id?: string
  tagsText: string
  projectId: string
  /** The values of the preview, which are never saved. */
  preview: Values
}

export const templateForm = (template?: PromptTemplate): TemplateForm => ({
  id: template?.id,
  title: template?.title ?? '',
  shortcut: template?.shortcut ?? '',
  tagsText: template?.tags.join(', ') ?? '',
  projectId: template?.projectId ?? '',
  body: template?.body ?? '',
  scope: template?.scope ?? 'private',
  starterMode: template?.starterMode ?? 'chat',
  favorite: template?.favorite ?? false,
  preview: new Map(),
})

interface TemplateEditorProps {
  form: TemplateForm
  onChange(form: TemplateForm): void
  onClose(): void
}

/** The form checks nothing itself: the core's refusals are shown as they come. */
export function TemplateEditor({ form, onChange, onClose }: TemplateEditorProps) {
  const { id, tagsText, preview, ...fields } = form
  const text = formTexts(form, onChange)
  const choose = (key: 'scope' | 'starterMode') => (value: string) => onChange({ ...form, [key]: value })
  const [error, setError] = useState('')
  const [isSaving, setSaving] = useState(false)
  const variables = extractVariables(form.body)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const modes = MODES.filter(
    ({ value }) => !(isLimited && HOST_MODES.includes(value)) || value === form.starterMode,
  )

  async function save(): Promise<void> {
    setSaving(true)
    await useAppStore
      .getState()
      .saveTemplate({ ...fields, tags: splitAt(',', tagsText) }, id)
      .then(onClose, (error) => setError(errorText(error)))
    setSaving(false)
  }

  return (
    <section className="card prompt-library-form stack" aria-label="Template editor">
      <h3>{id ? 'Edit template' : 'New template'}</h3>
      <div className="columns">
        <Field label="Title">
          <input {...text('title')} aria-label="Template title" autoFocus />
        </Field>
        <Field label="Shortcut (/name)">
          <input {...text('shortcut')} aria-label="Shortcut" placeholder="summarize" />
        </Field>
        <Field label="Tags (comma separated)">
          <input {...text('tagsText')} aria-label="Tags" />
        </Field>
      </div>
      <div className="columns">
        <Field label="Scope">
          <Select label="Scope" options={SCOPES} value={form.scope} onChange={choose('scope')} />
        </Field>
        <Field label="Starter mode">
          <Select
            label="Starter mode"
            options={modes}
            value={form.starterMode}
            onChange={choose('starterMode')}
          />
        </Field>
        <ProjectField {...text('projectId')} />
      </div>
      <Field label="Body (use {{variable}} for blanks; {{{{ for a literal {{)">
        <textarea {...text('body')} aria-label="Template body" rows={6} dir="auto" />
      </Field>
      <SwitchRow
        label="Favorite"
        description="Favorites sort first."
        checked={form.favorite}
        onChange={(favorite) => onChange({ ...form, favorite })}
      />
      {variables.length > 0 && (
        <>
          <small>Variables: {variables.map(placeholderOf).join(' ')}</small>
          <div className="columns">
            {variables.map((name) => (
              <Field key={name} label={placeholderOf(name)}>
                <input
                  {...textInput(preview.get(name) ?? '', (text) =>
                    onChange({ ...form, preview: new Map(preview).set(name, text) }),
                  )}
                  aria-label={`Preview ${name}`}
                />
              </Field>
            ))}
          </div>
        </>
      )}
      <div className="notice">
        <small>Preview with starter phrase</small>
        <p className="whitespace-pre-wrap" dir="auto">
          {previewOf(form)}
        </p>
      </div>
      <ErrorLine text={error} />
      <div className="actions">
        <ActionButton variant="primary" disabled={isSaving} onClick={save}>
          Save template
        </ActionButton>
        <ActionButton variant="ghost" aria-label="Cancel editing" onClick={onClose}>
          Cancel
        </ActionButton>
      </div>
    </section>
  )
}

/** No screen shows a project's id, so the field offers them by name. */
function ProjectField(input: ComponentProps<'input'>) {
  const projects = useAppStore((state) => state.projects)
  const listId = useId()
  return (
    <div>
      <Field label="Project ID (optional)" hint={projects.find(({ id }) => id === input.value)?.name}>
        <input {...input} aria-label="Project ID" list={listId} spellCheck={false} />
      </Field>
      <datalist id={listId}>
        {projects.map(({ id, name }) => (
          <option key={id} value={id} label={name} />
        ))}
      </datalist>
    </div>
  )
}

function previewOf({ starterMode, body, preview }: TemplateForm): string {
  try {
    return starterForMode(starterMode) + renderTemplate(body, Object.fromEntries(preview))
  } catch (error) {
    return errorText(error)
  }
}

import { type ReactNode, useState } from 'react'
import { DEFAULT_CATEGORY, type Starter } from '../../../common/starters.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { formTexts } from '../widgets/form-texts.ts'
import { useKeptState } from '../widgets/kept-state.ts'
import { useEscape } from '../widgets/layers.ts'
import { useWork } from '../widgets/work.ts'

interface Closable {
  onClose(): void
}

function Form({
  label,
  onSubmit,
  onClose,
  children,
}: Closable & { label: string; onSubmit(): void; children: ReactNode }) {
  useEscape(true, onClose)
  return (
    <form className="card starters-form" aria-label={label} onSubmit={() => onSubmit()}>
      {children}
    </form>
  )
}

interface FillFormProps extends Closable {
  starter: Starter
  onInsert(values: ReadonlyMap<string, string>): void
}

export function FillForm({ starter: { title, placeholders }, onInsert, onClose }: FillFormProps) {
  const [values, setValues] = useState<ReadonlyMap<string, string>>(new Map())
  return (
    <Form label={`Fill in ${title}`} onSubmit={() => onInsert(values)} onClose={onClose}>
      <header>
        <h2 className="truncate">{title}</h2>
        <ActionButton size="sm" variant="ghost" aria-label="Cancel filling template" onClick={onClose}>
          Cancel
        </ActionButton>
      </header>
      <div className="columns">
        {placeholders.map((name, index) => (
          <Field key={name} label={name}>
            <input
              {...textInput(values.get(name) ?? '', (text) => setValues(new Map(values).set(name, text)))}
              dir="auto"
              placeholder={`{{${name}}}`}
              autoFocus={!index}
            />
          </Field>
        ))}
      </div>
      <div className="actions">
        <ActionButton type="submit" size="sm" variant="primary" aria-label="Insert template">
          Insert
        </ActionButton>
        <ActionButton size="sm" variant="ghost" onClick={onClose}>
          Esc to cancel
        </ActionButton>
      </div>
    </Form>
  )
}

interface SaveFormProps extends Closable {
  chatId: string | null
  title: string
  /** What was searched for is saved as the text while the draft is blank. */
  search: string
}

export function SaveForm({ chatId, title, search, onClose }: SaveFormProps) {
  const draft = useAppStore((state) => state.drafts[chatId ?? NO_CHAT] ?? '')
  const [form, setForm] = useState<{ title: string; category: string }>({ title, category: DEFAULT_CATEGORY })
  const text = formTexts(form, setForm)
  const { busy, run } = useWork()
  const template = draft.trim() ? draft : search

  async function save(): Promise<void> {
    const { toast, saveStarter } = useAppStore.getState()
    const title = form.title.trim()
    if (!title) return toast('Give the template a title', 'bad')
    if (await run('save', () => saveStarter({ ...form, title, template }), `Saved template "${title}"`))
      onClose()
  }

  return (
    <Form label="Save template form" onSubmit={save} onClose={onClose}>
      <div className="columns">
        <Field label="Title">
          <input
            {...text('title')}
            aria-label="Template title"
            placeholder="e.g. Weekly ops check"
            dir="auto"
            autoFocus
          />
        </Field>
        <Field label="Category">
          <input {...text('category')} aria-label="Template category" dir="auto" />
        </Field>
      </div>
      <SaveButtons text="Save" isBusy={!!busy} onClose={onClose} />
      <p className="line-clamp-2" dir="auto">
        {template}
      </p>
    </Form>
  )
}

export function EditForm({ starter: { id, title, template }, onClose }: Closable & { starter: Starter }) {
  const [form, setForm, forget] = useKeptState(`starter ${id}`, { title, template })
  const text = formTexts(form, setForm)
  const { busy, run } = useWork()

  async function save(): Promise<void> {
    if (await run('save', () => useAppStore.getState().updateStarter(id, form), 'Template updated')) end()
  }

  function end(): void {
    forget()
    onClose()
  }

  return (
    <Form label="Edit template" onSubmit={save} onClose={onClose}>
      <Field label="Title">
        <input {...text('title')} aria-label="Edit template title" dir="auto" autoFocus />
      </Field>
      <Field label="Template text">
        <textarea {...text('template')} aria-label="Edit template text" dir="auto" rows={4} />
      </Field>
      <SaveButtons text="Save changes" isBusy={!!busy} onClose={end} />
    </Form>
  )
}

function SaveButtons({ text, isBusy, onClose }: Closable & { text: string; isBusy: boolean }) {
  return (
    <div className="actions">
      <ActionButton type="submit" size="sm" variant="primary" disabled={isBusy}>
        {text}
      </ActionButton>
      <ActionButton size="sm" variant="ghost" onClick={onClose}>
        Cancel
      </ActionButton>
    </div>
  )
}

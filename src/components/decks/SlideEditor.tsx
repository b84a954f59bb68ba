import type { DeckSlide, Layout } from '../../../common/decks.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, Select } from '../widgets/fields.tsx'
import { TextField } from './fields.tsx'

interface SlideEditorProps {
  slide: DeckSlide
  number: number
  onChange(patch: Partial<DeckSlide>): void
  onPreview(): void
  onRemove(): void
}

const LAYOUTS: { value: Layout; label: string }[] = [
  { value: 'title', label: 'Title' },
  { value: 'title-content', label: 'Title + bullets' },
  { value: 'section', label: 'Section' },
]

export function SlideEditor({ slide, number, onChange, onPreview, onRemove }: SlideEditorProps) {
  const name = `Slide ${number}`
  return (
    <section className="decks-slide-editor" aria-label={name}>
      <header className="actions decks-bar">
        <h4>{name}</h4>
        <div className="actions">
          <ActionButton size="sm" variant="ghost" aria-label={`Preview slide ${number}`} onClick={onPreview}>
            Preview
          </ActionButton>
          <ActionButton size="sm" variant="ghost" aria-label={`Remove slide ${number}`} onClick={onRemove}>
            Remove slide
          </ActionButton>
        </div>
      </header>
      <TextField label={`${name} title`} value={slide.title} onChange={(title) => onChange({ title })} />
      <Field label="Layout">
        <Select
          label={`${name} layout`}
          options={LAYOUTS}
          value={slide.layout}
          onChange={(layout) => onChange({ layout: layout as Layout })}
        />
      </Field>
      <TextField
        label="Bullets (one per line)"
        name={`${name} bullets`}
        rows={4}
        value={slide.bullets.join('\n')}
        onChange={(text) => onChange({ bullets: text.split('\n') })}
      />
      <TextField
        label="Speaker notes"
        name={`${name} speaker notes`}
        rows={3}
        value={slide.notes}
        onChange={(notes) => onChange({ notes })}
      />
    </section>
  )
}

import { useState } from 'react'
import { PRESET_LABELS, type PresetKey, TONES } from '../../../common/writing.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Chips, Field, textInput } from '../widgets/fields.tsx'
import { Spinner } from '../widgets/marks.tsx'

const PRESETS = [...TONES, 'grammar' as const].map((value) => ({ value, label: PRESET_LABELS[value] }))

/** Grammar stands alone, and something is always chosen. */
function toggled(chosen: PresetKey[], key: PresetKey): PresetKey[] {
  if (key === 'grammar') return [key]
  const tones = TONES.filter((tone) => chosen.includes(tone) !== (tone === key))
  return tones.length ? tones : ['shorter']
}

/** Asks again for the same text: in other tones, or by a request in the person's own words. */
export function PolishChoices() {
  const writing = useAppStore((state) => state.writing)
  const { busy, chatId, selection, start } = writing
  const [chosen, choose] = useState(writing.presets.length ? writing.presets : TONES)
  const [request, setRequest] = useState(writing.custom)

  const polish = (presets: PresetKey[], custom: string) =>
    void useAppStore.getState().polishDraft({ chatId, selection, start, presets, custom })

  return (
    <form className="writing-choices" onSubmit={() => polish([], request.trim())}>
      <fieldset aria-label="Tone">
        <Chips options={PRESETS} chosen={chosen} onPress={(key) => choose(toggled(chosen, key))} />
      </fieldset>
      <ActionButton size="sm" disabled={busy} onClick={() => polish(chosen, '')}>
        {busy && <Spinner />}
        {busy ? 'Polishing draft…' : 'Polish draft'}
      </ActionButton>
      <Field label="Custom request">
        <input
          {...textInput(request, setRequest)}
          dir="auto"
          placeholder="e.g. Make it sound like a friendly reminder"
        />
      </Field>
      <ActionButton type="submit" size="sm" disabled={busy || !request.trim()}>
        Use custom request
      </ActionButton>
    </form>
  )
}

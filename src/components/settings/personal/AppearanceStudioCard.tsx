import { useId } from 'react'
import { ACCENTS, accentById, DENSITIES, FONTS, MOTIONS } from '../../../../common/appearance.ts'
import type { Appearance, Settings } from '../../../../common/settings.ts'
import { useAppStore } from '../../../store/store.ts'
import { Field, Select, SwitchRow } from '../../widgets/fields.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

const CHOICES = [
  ['font', 'Interface font', FONTS],
  ['density', 'Density', DENSITIES],
  ['motion', 'Motion', MOTIONS],
] as const

export function AppearanceStudioCard({ settings }: { settings: Settings }) {
  const appearance = useAppStore((state) => state.ui.pickedAppearance) ?? settings.appearance
  const pick = (patch: Partial<Appearance>) => showAndSave(appearance, patch)
  const group = useId()
  return (
    <SettingsSection
      title="Appearance Studio"
      desc="Accent, contrast, typeface, density and motion. Changes apply instantly and sync to web mode per user."
    >
      <div className="actions gap-2.5 settings-swatches" role="radiogroup" aria-label="Accent">
        {ACCENTS.map(({ id, label, light, dark }) => (
          <input
            key={id}
            type="radio"
            name={group}
            aria-label={`Accent ${label}`}
            title={label}
            style={{ background: `light-dark(${light}, ${dark})` }}
            checked={id === appearance.accent}
            onChange={() => pick({ accent: id })}
          />
        ))}
        <span>Accent: {accentById(appearance.accent).label}</span>
      </div>
      <SwitchRow
        label="High contrast"
        description="Stronger borders and text distinction. Status colours stay the same."
        checked={appearance.contrast}
        onChange={(contrast) => pick({ contrast })}
      />
      <div className="columns">
        {CHOICES.map(([key, title, choices]) => (
          <Field key={key} label={title}>
            <Select
              value={appearance[key]}
              options={choices.map(({ id, label }) => ({ value: id, label }))}
              onChange={(id) => pick({ [key]: id })}
            />
          </Field>
        ))}
      </div>
      <p>
        Motion Auto follows your operating system's reduced-motion setting. High contrast and system
        forced-colors are always honored.
      </p>
    </SettingsSection>
  )
}

async function showAndSave(before: Appearance, patch: Partial<Appearance>): Promise<void> {
  const { setUi } = useAppStore.getState()
  const picked = { ...before, ...patch }
  setUi({ pickedAppearance: picked })
  await changeSettings(({ appearance, accessibility }) => ({
    appearance: { ...appearance, ...patch },
    ...(accessibility && { accessibility: givingWay(accessibility, patch) }),
  }))
  if (useAppStore.getState().ui.pickedAppearance === picked) setUi({ pickedAppearance: undefined })
}

/** Accessibility wins over the appearance; but a "System" stored there must not overrule these controls for good. */
function givingWay(accessibility: Settings['accessibility'], patch: Partial<Appearance>) {
  const kept = { ...accessibility }
  if ('contrast' in patch && kept.contrast === 'system') delete kept.contrast
  if ('motion' in patch && kept.reduceMotion === 'system') delete kept.reduceMotion
  return kept
}

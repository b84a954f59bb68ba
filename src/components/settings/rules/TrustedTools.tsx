import { X } from 'lucide-react'
import { IconButton } from '../../widgets/buttons.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { changeSettings } from '../save.ts'

export function TrustedTools({ names }: { names: string[] }) {
  const distrust = (name: string) =>
    changeSettings(({ alwaysAllow }) => ({ alwaysAllow: alwaysAllow.filter((trusted) => trusted !== name) }))
  return (
    <SettingsSection
      title="Trusted tools"
      desc="Tools you approved with “Trust tool”. They run without asking."
    >
      {names.length === 0 && <p>None yet.</p>}
      {names.length > 0 && (
        <ul className="actions">
          {names.map((name) => (
            <li key={name} className="flex min-w-0 items-center rounded-control bg-fill ps-2.5">
              <code className="min-w-0 wrap-anywhere">{name}</code>
              <IconButton
                icon={X}
                size={14}
                label={`Stop always allowing ${name}`}
                onClick={() => distrust(name)}
              />
            </li>
          ))}
        </ul>
      )}
    </SettingsSection>
  )
}

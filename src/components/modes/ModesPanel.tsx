import { Fragment, useState } from 'react'
import { chatModes, withStarter } from '../../../common/chats/modes.ts'
import { useAppStore } from '../../store/store.ts'
import { useComposer } from '../composer/state.ts'
import { SwitchRow } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import './modes.css'

const INVITATION =
  'Choose a mode to start your message with it. Point at one to see what it does and how accurate it is.'

export function ModesPanel() {
  const { setText, setFlags, box } = useComposer()
  const verifies = useAppStore((state) => state.settings?.verifyDefault)
  const [highlighted, highlight] = useState<(typeof chatModes)[number]>()

  function choose(starter: string): void {
    setText((text) => withStarter(text, starter, chatModes))
    setFlags({ modesOpen: false })
    box.current?.focus()
  }

  return (
    <fieldset className="modes-panel" aria-label="Chat modes">
      <SwitchRow
        label="Verify answers by default"
        checked={verifies}
        onChange={(verifyDefault) => toastFailure(useAppStore.getState().saveSettings({ verifyDefault }))}
      />
      <p className="modes-names">
        Modes:
        {chatModes.map((mode, index) => (
          <Fragment key={mode.id}>
            {index > 0 && <span aria-hidden>·</span>}
            <button
              type="button"
              className="chip"
              title={mode.tip}
              aria-description={mode.tip}
              data-highlighted={mode === highlighted || undefined}
              onPointerEnter={() => highlight(mode)}
              onPointerLeave={() => highlight(undefined)}
              onFocus={() => highlight(mode)}
              onBlur={() => highlight(undefined)}
              onClick={() => choose(mode.starter)}
            >
              {mode.name}
            </button>
          </Fragment>
        ))}
      </p>
      <div className="modes-tip">
        <p role="status">{highlighted?.tip ?? INVITATION}</p>
        {chatModes.map(({ id, tip }) => (
          <p key={id} className="invisible">
            {tip}
          </p>
        ))}
      </div>
    </fieldset>
  )
}

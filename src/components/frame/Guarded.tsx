import { Suspense } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { Otherwise } from '../widgets/Otherwise.tsx'
import type { Place } from './registry/entry.ts'

/** A fault in one place of the screen stays there. */
export function Guarded({ view: View }: { view: Place }) {
  return (
    <Otherwise view={<Fault />}>
      <Suspense>
        <View />
      </Suspense>
    </Otherwise>
  )
}

function Fault() {
  return (
    <div className="fault" role="alert">
      <strong>This part of the window could not be shown.</strong>
      <p>Your chats and files are safe. Reloading the window usually brings it back.</p>
      <ActionButton size="sm" onClick={() => location.reload()}>
        Reload
      </ActionButton>
    </div>
  )
}

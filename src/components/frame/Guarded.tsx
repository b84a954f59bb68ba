import { Component, type ReactNode, Suspense } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import type { Place } from './registry/entry.ts'

/** A fault in one place of the screen stays there. */
class Guard extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })

  override render() {
    if (!this.state.failed) return this.props.children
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
}

export function Guarded({ view: View }: { view: Place }) {
  return (
    <Guard>
      <Suspense>
        <View />
      </Suspense>
    </Guard>
  )
}

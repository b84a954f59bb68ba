import { Component, type ReactNode } from 'react'

/** A text or view that cannot be drawn leaves `view` in its place. */
export class Otherwise extends Component<{ view: ReactNode; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  override render = () => (this.state.failed ? this.props.view : this.props.children)
}

import { Component, type ReactNode } from 'react'

interface ErrorBoundaryProps {
  fallback: ReactNode
  /** What the children are drawn from: when it changes after a failure, they get another try. */
  retryOn?: unknown
  children: ReactNode
}

/** What cannot be drawn leaves `fallback` in its place. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })

  override componentDidUpdate(props: ErrorBoundaryProps, state: { failed: boolean }) {
    if (state.failed && this.state.failed && props.retryOn !== this.props.retryOn)
      this.setState({ failed: false })
  }

  override render = () => (this.state.failed ? this.props.fallback : this.props.children)
}

import type { ComponentProps } from 'react'

/** Code or output in a box that may scroll. It takes the focus, so that the arrow keys reach all of it. */
export function ScrollingText(props: ComponentProps<'pre'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
  return <pre tabIndex={0} {...props} />
}

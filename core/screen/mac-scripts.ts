import { allowOnMac } from '../system/mac-permission.ts'

export const OSASCRIPT = '/usr/bin/osascript'

const REFUSED = /not allowed|assistive|1002|-25211|-1719/i

/** For an error text by which macOS refuses to let us at other programs; empty for any other. */
export const accessibilityAdvice = (error: string): string =>
  REFUSED.test(error) ? `${allowOnMac('Accessibility')}.` : ''

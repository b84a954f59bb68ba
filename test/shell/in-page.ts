import type { DesktopWindow } from '../../shell/desktop/desktop.ts'

/** Runs an expression in the page of a window. */
export async function inPageOf(window: DesktopWindow | undefined, expression: string) {
  const { session } = (window as any).page
  const options = { expression, returnByValue: true, awaitPromise: true, userGesture: true }
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', options)
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
  return result.value
}

import type { Page } from 'puppeteer-core'

/**
 * Loads the page again and counts from then on what React draws. Each call tells how many components that were
 * in each of its passes since the last call.
 */
export async function countDrawn(page: Page): Promise<() => Promise<number[]>> {
  await page.evaluateOnNewDocument(count)
  await page.reload()
  return () => page.evaluate(() => (window as unknown as { passes: number[] }).passes.splice(0))
}

function count(): void {
  interface Fiber {
    tag: number
    flags: number
    child: Fiber | null
    sibling: Fiber | null
    alternate: Fiber | null
  }
  const COMPONENTS = [0, 1, 11, 14, 15]
  const WORKED = 1
  const drawnIn = (fiber: Fiber): number => {
    const before = fiber.alternate
    let drawn = COMPONENTS.includes(fiber.tag) && (!before || fiber.flags & WORKED) ? 1 : 0
    if (fiber.child !== before?.child)
      for (let child = fiber.child; child; child = child.sibling) drawn += drawnIn(child)
    return drawn
  }
  const passes: number[] = []
  Object.assign(window, {
    passes,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_: number, root: { current: Fiber }) => passes.push(drawnIn(root.current)),
      onCommitFiberUnmount() {},
    },
  })
}

import type { Frame, Page } from 'puppeteer-core'
import { vi } from 'vitest'
import { PATIENCE } from '../../../patience.ts'

export const SITES = 'Sites: build a landing page'
export const EDITABLE = 'h1[contenteditable]'

export const pressInPanel = (page: Page, words: string) =>
  page.locator(`.sites button::-p-text(${words})`).click()

/** The preview, once it holds such an element. Each load has a frame of its own. */
export const inFrame = (page: Page, selector: string): Promise<Frame> =>
  vi.waitFor(
    async () => {
      const frame = await (await page.$('.sites iframe'))!.contentFrame()
      if (!(await frame.$(selector))) throw new Error(`No ${selector} in the preview`)
      return frame
    },
    { timeout: PATIENCE },
  )

import type { Page } from 'puppeteer-core'

/** The text file that the page saves when `act` runs. Nothing reaches the disk. */
export async function savedFile(page: Page, act: () => Promise<unknown>) {
  const saved = await page.evaluateHandle(() => {
    const file: { name?: string; content?: Blob } = {}
    URL.createObjectURL = (content) => {
      file.content = content as Blob
      return 'blob:'
    }
    addEventListener('click', (event) => {
      if (!(event.target instanceof HTMLAnchorElement) || !event.target.download) return
      event.preventDefault()
      file.name = event.target.download
    })
    return file
  })
  await act()
  await page.waitForFunction(({ name }) => name, {}, saved)
  return saved.evaluate(async ({ name, content }) => ({ name: name!, text: await content!.text() }))
}

import type { InTab, SubmitOutcome } from '../../core/browser/browser.ts'
import { placeOf } from './actions.ts'
import { clickElement } from './clicking.ts'
import { markedFields, typedTexts } from './page/forms.js'
import { writtenForms } from './secrets.ts'
import type { BrowserTab } from './tab.ts'

/** Some pages ask another site first whether there is a person. */
const LOOKS = { count: 12, pause: 500 }

/** What the page and its frames say; nothing of one that is being left. */
async function listsOf(tab: BrowserTab, script: () => string[]): Promise<string[]> {
  const found = await tab.callEverywhere<string[]>(script).catch(() => [])
  return found.flatMap((list) => list ?? [])
}

/** Clicks a button that is to send a form. Fails with what keeps the page from it when nothing is sent. */
export async function submit(tab: BrowserTab, ref: number, options: InTab): Promise<SubmitOutcome> {
  const typed = (await listsOf(tab, typedTexts)).flatMap(writtenForms)
  const marked = await listsOf(tab, markedFields)
  const sending = await tab.inPage((view) => view.watchSending(typed))
  try {
    let complaints = await clickElement(tab, ref, options)
    for (let looks = 0; !sending.hasSent && !complaints.length && looks < LOOKS.count; looks++) {
      await tab.pause(LOOKS.pause)
      complaints = await listsOf(tab, markedFields)
      // Many a page takes its marks away only when the form goes out.
      if (looks < LOOKS.count - 1) complaints = complaints.filter((mark) => !marked.includes(mark))
    }
    if (sending.hasSent || !complaints.length) return { ...placeOf(tab), isSeen: sending.hasSent }
    throw new Error(
      tab.secrets.hide(
        `[${ref}] was clicked, but nothing was sent. The page complains about ${complaints.join('; ')}. Mend that, then ask to submit again.`,
      ),
    )
  } finally {
    sending.end()
  }
}

import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { ANN, withFrontEnd } from '../../../fakes/web-front-end.ts'
import { PATIENCE } from '../../../patience.ts'
import { start } from '../../../start.ts'
import { named, openWindow } from '../../window.ts'
import { openTab } from './tabs.ts'

interface Walk {
  /** The names of the controls that were worked now or before. */
  seen: string[]
  worked: number
  /** The names of controls that did not keep what was chosen. */
  dead: string[]
}

/** Works every control of the open tab but those seen before, and puts it back. */
const walk = (page: Page, seenBefore: string[]): Promise<Walk> =>
  page.evaluate(async (seenBefore) => {
    type Control = HTMLInputElement | HTMLSelectElement
    const CONTROLS =
      '.settings-tab :is([type=checkbox], [type=range], [type=number], [type=text], select):not(:disabled)'
    const LOOK_EVERY = 30
    const PATIENCE = 5000

    const controls = () => [...document.querySelectorAll<Control>(CONTROLS)]
    const isSwitch = (control: Control) => control instanceof HTMLInputElement && control.type === 'checkbox'
    const shownBy = (control: Control) =>
      isSwitch(control) ? String((control as HTMLInputElement).checked) : control.value
    /** Without the figure that some sliders show behind it. */
    const nameOf = (control: Control) =>
      (control.ariaLabel ?? control.labels?.[0]?.textContent ?? control.outerHTML).replace(/ \(.*\)$/, '')
    const { set: write } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!

    function anotherValue(control: Control): string {
      const shown = shownBy(control)
      if (isSwitch(control)) return String(shown !== 'true')
      if (control instanceof HTMLInputElement) {
        const { type, min, max } = control
        const [one, other] = type === 'range' ? [min, max] : ['61', '62']
        return shown === one ? other : one
      }
      return [...control.options].find(({ disabled, value }) => !disabled && value !== shown)?.value ?? shown
    }

    // A slider shows what was chosen until the settings have answered.
    let saving = 0
    const { fetch } = window
    window.fetch = (...request) => {
      saving++
      return fetch(...request).finally(() => saving--)
    }

    /** By its name: a section that loads late moves the others. */
    const find = (name: string) => controls().find((control) => nameOf(control) === name)

    async function choose(name: string, value: string): Promise<boolean> {
      const control = find(name)!
      if (isSwitch(control)) control.click()
      else {
        if (control instanceof HTMLInputElement) write!.call(control, value)
        else control.value = value
        for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
        control.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
      }
      for (let waited = 0; waited < PATIENCE; waited += LOOK_EVERY) {
        await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY))
        const now = find(name)
        if (!saving && now && shownBy(now) === value) return true
      }
      return false
    }

    const dead: string[] = []
    const seen = new Set(seenBefore)
    let worked = 0
    for (;;) {
      const control = controls().find((control) => !seen.has(nameOf(control)))
      if (!control) break
      const [before, other, name] = [shownBy(control), anotherValue(control), nameOf(control)]
      seen.add(name)
      if (other === before) continue
      if (!((await choose(name, other)) && (await choose(name, before)))) dead.push(name)
      worked++
    }
    window.fetch = fetch
    return { seen: [...seen], worked, dead }
  }, seenBefore)

test.each([
  ['the person at the PC', 50],
  ['a member of an organisation', 20],
])('every control in the settings works for %s', async (_who, least) => {
  await using bench = await start()
  const page = least < 50 ? await (await withFrontEnd(bench)).page(ANN) : await openWindow(bench)
  // By itself this browser forbids them, and the switch stays off.
  await page.browserContext().overridePermissions(new URL(page.url()).origin, ['notifications'])
  await openTab(page, 'Models')
  const dead: string[] = []
  const seen: Record<string, string[]> = {}
  let worked = 0
  // A section that loads late is there at the next look.
  const workAll = async () => {
    for (const tab of await page.$$(`${named('Settings sections')} button`)) {
      await tab.click()
      await page.waitForSelector('.settings-tab section')
      const name = await tab.evaluate((button) => button.textContent)
      const found = await walk(page, seen[name] ?? [])
      seen[name] = found.seen
      worked += found.worked
      dead.push(...found.dead.map((control) => `${name}: ${control}`))
    }
    return worked
  }
  await expect.poll(workAll, { timeout: 4 * PATIENCE }).toBeGreaterThan(least)
  expect(dead).toEqual([])
})

/**
 * What keeps people out who see little or nothing, on the screen as it is now:
 *
 *     expect(await obstacles(page)).toEqual([])
 */
import type { Page, SerializedAXNode } from 'puppeteer-core'

const NAMED =
  /^(button|link|textbox|searchbox|combobox|checkbox|switch|slider|spinbutton|tab|dialog|alertdialog|image|progressbar|option)$/
const LOOKS = ['dark', 'light'].flatMap((theme) => [
  { theme, contrast: 'normal', least: 4.5 },
  { theme, contrast: 'high', least: 7 },
])

export async function obstacles(page: Page): Promise<string[]> {
  return [
    ...nameless(await page.accessibility.snapshot()),
    ...(await page.evaluate(brokenReferences)),
    ...(await page.evaluate(faintTexts, LOOKS)),
  ]
}

function nameless(node: SerializedAXNode | null, parent = ''): string[] {
  if (!node) return []
  const { role, name = '', children = [] } = node
  const own = NAMED.test(role) && !name.trim() ? [`${role} without a name, in ${parent}`] : []
  return [...own, ...children.flatMap((child) => nameless(child, `${role} "${name}"`))]
}

function brokenReferences(): string[] {
  const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]'
  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id)
  const twice = ids.filter((id, index) => ids.indexOf(id) !== index)
  const hidden = document.querySelectorAll(`[aria-hidden=true]:is(${CONTROLS}, :has(${CONTROLS}))`)
  const leadNowhere = ['for', 'aria-labelledby', 'aria-describedby', 'aria-controls'].flatMap((name) =>
    [...document.querySelectorAll(`[${name}]`)].filter(
      (element) => !ids.includes(element.getAttribute(name)!),
    ),
  )
  return [
    ...twice.map((id) => `id "${id}" stands twice`),
    ...[...hidden].map(({ outerHTML }) => `hidden, but takes the focus: ${outerHTML.slice(0, 100)}`),
    ...leadNowhere.map(({ outerHTML }) => `refers to nothing: ${outerHTML.slice(0, 100)}`),
  ]
}

/**
 * Texts with too little contrast to what lies behind them. What is switched off may be faint.
 * All looks are tried in one go, so that none of them has to be painted.
 */
function faintTexts(looks: typeof LOOKS): string[] {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
  const colours: Record<string, number[]> = {}
  const rgba = (colour: string) => (colours[colour] ??= painted(colour))
  const painted = (colour: string) => {
    canvas.clearRect(0, 0, 1, 1)
    canvas.fillStyle = colour
    canvas.fillRect(0, 0, 1, 1)
    return [...canvas.getImageData(0, 0, 1, 1).data]
  }
  const lay = ([r, g, b, a]: number[], ground: number[]) =>
    [r, g, b].map((value, index) => (value * a + ground[index] * (255 - a)) / 255)
  const ground = (element: Element | null): number[] => {
    if (!element) return [255, 255, 255]
    const colour = rgba(getComputedStyle(element).backgroundColor)
    return lay(colour, colour[3] === 255 ? [0, 0, 0] : ground(element.parentElement))
  }
  const luminance = (colour: number[]) => {
    const [r, g, b] = colour.map((value) =>
      value / 255 <= 0.04 ? value / 3295 : ((value / 255 + 0.055) / 1.055) ** 2.4,
    )
    return 0.2126 * r + 0.7152 * g + 0.0722 * b
  }
  const opacity = (element: Element | null): number =>
    element ? Number(getComputedStyle(element).opacity) * opacity(element.parentElement) : 1

  const still = new CSSStyleSheet()
  still.replaceSync('* { animation: none !important; transition: none !important }')
  document.adoptedStyleSheets.push(still)
  const faint: string[] = []
  const { dataset } = document.documentElement
  const { theme, contrast } = dataset
  for (const { least, ...look } of looks) {
    Object.assign(dataset, look)
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode.textContent!.trim()
      const element = texts.currentNode.parentElement!
      const isOff = element.closest(
        ':disabled, [inert], .sr-only, .katex-mathml, .shimmer, .frame-skip-links, script, style',
      )
      if (!text || isOff || !element.checkVisibility({ checkVisibilityCSS: true })) continue
      const behind = ground(element)
      const [r, g, b, a] = rgba(getComputedStyle(element).color)
      const visible = opacity(element)
      if (!visible) continue
      const [dark, light] = [behind, lay([r, g, b, a * visible], behind)].map(luminance).sort((x, y) => x - y)
      const ratio = (light + 0.05) / (dark + 0.05)
      if (ratio < least - 0.01)
        faint.push(
          `${look.theme}, ${look.contrast} contrast: "${text.slice(0, 40)}" has only ${ratio.toFixed(2)}`,
        )
    }
  }
  Object.assign(dataset, { theme, contrast })
  return [...new Set(faint)]
}

/** What stands where a value from a vault would. */
export const HIDDEN = '(from vault)'
/** A shorter value would be found in every other word. Its field hides it all the same. */
const SHORTEST = 4

/** A text in the ways in which pages, addresses and JSON write it. Short ones would be found in every other word. */
export function writtenForms(text: string): string[] {
  if (text.length < SHORTEST) return []
  const forms = [
    text,
    text.trim().replace(/\s+/g, ' '),
    encodeURIComponent(text.toWellFormed()),
    encodeURI(text.toWellFormed()),
    String(new URLSearchParams({ '': text })).slice(1),
    JSON.stringify(text).slice(1, -1),
    text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;'),
  ]
  return forms.filter(({ length }) => length >= SHORTEST)
}

/** The values from vaults that were filled into a tab; a page may repeat them anywhere. */
export class Secrets {
  /** Every value as `writtenForms` gives it, the longest first. */
  forms: string[] = []

  add(value: string): void {
    const all = new Set([...this.forms, ...writtenForms(value)])
    this.forms = [...all].sort((one, other) => other.length - one.length)
  }

  hide(text: string): string {
    return this.forms.reduce((rest, form) => rest.replaceAll(form, HIDDEN), text)
  }

  /** Hides the values in whatever JSON can hold. */
  hideIn(value: unknown): unknown {
    if (typeof value !== 'object' || !value) {
      const hidden = this.hide(String(value))
      return hidden === String(value) ? value : hidden
    }
    if (Array.isArray(value)) return value.map((item) => this.hideIn(item))
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [this.hide(key), this.hideIn(item)]))
  }
}

const CONTROLS = ':is(a[href], button, input, select, textarea, summary, iframe, [tabindex]):not(:disabled)'

/** What can have the focus inside a place, in order. */
export const controlsIn = (place: Element | null): HTMLElement[] =>
  [...(place?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])].filter((control) => control.checkVisibility())

/** What the Tab key reaches there. */
export const tabStops = (place: Element | null): HTMLElement[] =>
  controlsIn(place).filter((control) => control.tabIndex >= 0)

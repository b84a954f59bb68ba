/** Moves the focus to the element with that id; false when it is not on the screen. */
export function focusElement(id: string): boolean {
  const element = document.getElementById(id)
  element?.focus()
  return !!element
}

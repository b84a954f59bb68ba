/**
 * React writes every change of a text area into its default text, too, and for the engine that ends what one
 * "Undo" takes back: a single letter each time. Nothing here needs the default text, so the field gets a dead one.
 */
export const undoInSteps = ({ target }: FocusEvent): void => {
  if (target instanceof HTMLTextAreaElement)
    Object.defineProperty(target, 'defaultValue', { value: '', writable: true, configurable: true })
}

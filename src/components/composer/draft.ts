/** Replaces the text of a message box by another one, or by what a function makes of the newest text. */
export type SetDraft = (text: string | ((text: string) => string)) => void

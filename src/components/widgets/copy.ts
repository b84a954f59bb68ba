import { shell } from '../../api/shell.ts'

/** Puts a text on the clipboard; false when the system refused. */
export async function copyText(text: string): Promise<boolean> {
  try {
    const copy = shell()?.copyText
    if (copy) return await copy(text)
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}

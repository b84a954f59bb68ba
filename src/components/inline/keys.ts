import { inlineShortcutOf, type ScreenSelection } from '../../../common/inline.ts'
import { useAppStore } from '../../store/store.ts'

type Press = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

const MODIFIERS: [names: string[], isHeld: (press: Press) => boolean][] = [
  [['ctrl', 'control', 'commandorcontrol', 'cmdorctrl'], ({ ctrlKey, metaKey }) => ctrlKey || metaKey],
  [['cmd', 'command', 'meta', 'super'], ({ metaKey }) => metaKey],
  [['alt', 'option'], ({ altKey }) => altKey],
  [['shift'], ({ shiftKey }) => shiftKey],
]

/** Keys that a page knows by another name than a shortcut does. */
const PAGE_NAMES = new Map([
  ['space', ' '],
  ['esc', 'escape'],
  ['del', 'delete'],
  ...['up', 'down', 'left', 'right'].map((way) => [way, `arrow${way}`] as const),
])

/** Further modifiers may be held. A key without any never matches: it could no longer be typed. */
function matchesHotkey(press: Press, accelerator: string): boolean {
  const parts = accelerator.split('+').map((part) => part.trim().toLowerCase())
  const wanted = MODIFIERS.filter(([names]) => names.some((name) => parts.includes(name)))
  if (!wanted.length || !wanted.every(([, isHeld]) => isHeld(press))) return false
  const key = parts.findLast((part) => !wanted.some(([names]) => names.includes(part)))
  return key === undefined || press.key?.toLowerCase() === (PAGE_NAMES.get(key) ?? key)
}

/** What is selected on the page or in the focused field; never a password. */
function readSelectedText(): string {
  const field = document.activeElement
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  // Of a password, the page's own selection would be the dots.
  if (isField && field.type === 'password') return ''
  const onPage = String(getSelection() ?? '')
  if (onPage.trim() || !isField) return onPage
  return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
}

const isEnabled = () => useAppStore.getState().settings?.inline?.enabled !== false

export function runInlineKey(event: KeyboardEvent): void {
  const { settings, openInline } = useAppStore.getState()
  const shortcut = inlineShortcutOf(settings?.inline)
  if (event.defaultPrevented || !shortcut || !isEnabled() || !matchesHotkey(event, shortcut)) return
  event.preventDefault()
  if (!event.repeat) openInline({ text: readSelectedText() })
}

/** The desktop program has taken the keys; it sends what is selected anywhere on the screen. */
export function takeGlobalPress(onScreen: ScreenSelection): void {
  if (!isEnabled()) return
  // The page cannot see into the embedded browser or into a frame.
  const isElsewhere = document.activeElement?.matches('iframe, [data-foreign-page]')
  useAppStore.getState().openInline(isElsewhere ? onScreen : { text: readSelectedText() })
}

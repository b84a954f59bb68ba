import { useEffect } from 'react'
import { shell } from '../../api/shell.ts'
import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { takeGlobalPress } from './keys.ts'

const Popover = later(() => import('./InlineCard.tsx'), 'InlinePopover')

/** Stands once in a window, and is nothing until the shortcut opens it. */
export function InlineAssistantPopover() {
  const isOpen = useAppStore(({ inline }) => inline.open)
  useEffect(() => shell()?.onInlineSelection?.(takeGlobalPress), [])
  return isOpen ? <Popover /> : null
}

import { useEffect, useRef } from 'react'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { pressedCombo } from '../widgets/key-combos.ts'
import { useBoxKeys, useComposer } from './state.ts'

interface Rewrite {
  before: string
  after: string
}

/** Which side of a rewrite a key leaves, and for which. */
const KEYS: Record<string, [from: keyof Rewrite, to: keyof Rewrite] | undefined> = {
  'ctrl+z': ['after', 'before'],
  'ctrl+shift+z': ['before', 'after'],
  'ctrl+y': ['before', 'after'],
}

/** Takes back what a polish, a template or a mode last made of the draft: the box itself undoes only typing. */
export function useUndo(): void {
  const { chatId, box, setText } = useComposer()
  const last = useRef<Rewrite>(undefined)

  useEffect(
    () =>
      useAppStore.subscribe(({ drafts }, earlier) => {
        const [before = '', after = ''] = [earlier.drafts[chatId ?? NO_CHAT], drafts[chatId ?? NO_CHAT]]
        // What is typed stands in the box before the store hears of it.
        if (before === after || after === box.current?.value) return
        // What was sent does not come back.
        last.current = { before: after && before, after }
      }),
    [chatId, box],
  )

  useBoxKeys(({ nativeEvent }) => {
    const rewrite = last.current
    const [from, to] = KEYS[pressedCombo(nativeEvent)] ?? []
    if (!rewrite || !from || !to || box.current?.value !== rewrite[from]) return false
    // After a message was sent, the box would undo what was typed before; but it may do again what was typed since.
    if (from === 'before' && !rewrite.after) return false
    setText(rewrite[to])
    last.current = rewrite
    return true
  })
}

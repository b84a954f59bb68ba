import { useEffect, useRef } from 'react'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { pressedCombo } from '../widgets/key-combos.ts'
import { useBoxKeys, useComposer } from './state.ts'

interface Rewrite {
  before: string
  after: string
  /** It can be made again until something else is typed. */
  isTakenBack?: boolean
}

type Side = 'before' | 'after'

/** Which side of a rewrite a key leaves, and for which. */
const KEYS: Record<string, [from: Side, to: Side] | undefined> = {
  'ctrl+z': ['after', 'before'],
  'ctrl+shift+z': ['before', 'after'],
  'ctrl+y': ['before', 'after'],
}

/** Takes back what a polish, a template or a mode last made of the draft: the box itself undoes only typing. */
export function useUndo(): void {
  const { chatId, box, setText } = useComposer()
  const last = useRef<Rewrite>(undefined)
  /** What something else than typing last made of the draft. */
  const written = useRef<string>(undefined)
  /** Of what was typed since then the last steps were taken back. */
  const isUndone = useRef(false)

  useEffect(
    () =>
      useAppStore.subscribe(({ drafts }, earlier) => {
        const [before = '', after = ''] = [earlier.drafts[chatId ?? NO_CHAT], drafts[chatId ?? NO_CHAT]]
        // What is typed stands in the box before the store hears of it.
        if (before === after || after === box.current?.value) return
        // What was sent does not come back.
        last.current = after ? { before, after } : undefined
        written.current = after
        isUndone.current = true
      }),
    [chatId, box],
  )

  useEffect(() => {
    const field = box.current!
    const note = (event: Event) => {
      const { inputType } = event as InputEvent
      isUndone.current = inputType === 'historyUndo'
      if (last.current?.isTakenBack && !/^history/.test(inputType)) last.current = undefined
    }
    field.addEventListener('input', note)
    return () => field.removeEventListener('input', note)
  }, [box])

  useBoxKeys(({ nativeEvent }) => {
    const rewrite = last.current
    const [from, to] = KEYS[pressedCombo(nativeEvent)] ?? []
    const text = box.current?.value
    if (!from || !to) return false
    // What the box itself would undo from here on was typed into an older text, and would garble this one.
    const isOlder = from === 'after' && isUndone.current && text === written.current
    if (!rewrite || text !== rewrite[from]) return isOlder
    setText(rewrite[to])
    last.current = { ...rewrite, isTakenBack: to === 'before' }
    return true
  })
}

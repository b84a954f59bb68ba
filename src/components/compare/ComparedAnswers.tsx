import { useEffect, useState } from 'react'
import type { BarProps } from '../../slots/bars.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'

/** Opens the chat's last compare again, after "Close" and after a restart. */
export function ComparedAnswers({ chatId }: BarProps) {
  const compareId = useAppStore((state) => chatId && state.composerOptions[chatId]?.compareId)
  const isEmpty = useShownChat(chatId, ({ messages }) => !messages.length)
  const [newestId, setNewestId] = useState<string>()

  useEffect(() => {
    if (!chatId || compareId || isEmpty === undefined) return
    const { newestCompare, setComposerOptions } = useAppStore.getState()
    void newestCompare(chatId).then((run) => {
      setNewestId(run?.id)
      const wasClosed = 'compareId' in (useAppStore.getState().composerOptions[chatId] ?? {})
      // A chat that holds nothing else would seem to have lost it.
      if (run && isEmpty && !wasClosed) setComposerOptions(chatId, { compareId: run.id })
    })
  }, [chatId, compareId, isEmpty])

  if (!chatId || compareId || !newestId) return null
  const open = () => useAppStore.getState().setComposerOptions(chatId, { compareId: newestId })
  return (
    <button type="button" className="link" onClick={open}>
      Compared answers
    </button>
  )
}

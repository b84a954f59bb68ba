import type { BarProps } from '../../slots/bars.ts'
import { waitsForNetwork } from '../../store/outbox.ts'
import { useAppStore } from '../../store/store.ts'

/** Says while the PC is offline what still works, and afterwards that waiting messages go out. */
export function ConnectionBar({ chatId }: BarProps) {
  const isOnline = useAppStore((state) => state.online)
  const count = useAppStore((state) => state.outbox.length)
  const queues = useAppStore((state) => waitsForNetwork(state, chatId))
  if (isOnline && !count) return null
  return (
    <div className="chat-bar" role="status" data-tone={isOnline ? undefined : 'warn'}>
      {isOnline
        ? `Back online · sending queued ${count}…`
        : `Offline · queued ${count}. Reading history still works; ${queues ? 'Send queues' : 'this chat sends at once'}.`}
    </div>
  )
}

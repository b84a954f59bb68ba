import { useAppStore } from '../../store/store.ts'

/** Says while the PC is offline what still works, and afterwards that waiting messages go out. */
export function ConnectionBar() {
  const isOnline = useAppStore((state) => state.online)
  const count = useAppStore((state) => state.outbox.length)
  if (isOnline && !count) return null
  return (
    <div className="bar" role="status" data-tone={isOnline ? undefined : 'warn'}>
      {isOnline
        ? `Back online · sending queued ${count}…`
        : `Offline · queued ${count}. Reading history still works; Send queues.`}
    </div>
  )
}

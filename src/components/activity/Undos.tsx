import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { useWork } from '../widgets/work.ts'
import type { ActivityItem } from './activity.ts'

/** What the steps have changed after strangers' words were read, as long as it can be taken back. */
export function Undos({ items }: { items: ActivityItem[] }) {
  const { busy, run } = useWork()
  const undos = useAppStore((state) => state.undos)
  const made = items.flatMap((item) => (item.type === 'tool' && item.meta?.undo) || [])
  const open = made.filter(({ id }) => undos.includes(id))
  if (!open.length) return null
  // A later change may stand on an earlier one.
  const takeBack = async (ids: string[]) => {
    for (const id of ids.reverse()) await post('/api/tools/undo', { id })
  }
  const undo = (ids: string[]) => run('undo', () => takeBack(ids), 'Undone')
  return (
    <ul className="activity-undos" aria-label="Changes that can be undone">
      {open.map(({ id, changed }) => (
        <li key={id}>
          <bdi>{changed}</bdi>{' '}
          <button
            type="button"
            className="link"
            aria-label={`Undo: ${changed}`}
            disabled={!!busy}
            onClick={() => undo([id])}
          >
            Undo
          </button>
        </li>
      ))}
      {open.length > 1 && (
        <li>
          <button
            type="button"
            className="link"
            disabled={!!busy}
            onClick={() => undo(open.map(({ id }) => id))}
          >
            Undo all
          </button>
        </li>
      )}
    </ul>
  )
}

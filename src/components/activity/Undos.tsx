import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { changesOf } from '../../store/undos.ts'
import { useWork } from '../widgets/work.ts'

/** What was changed after strangers' words were read, as long as it can be taken back. */
export function Undos({ message }: { message: Parameters<typeof changesOf>[0] }) {
  const { busy, run } = useWork()
  const made = changesOf(
    message,
    useAppStore((state) => state.undos),
  )
  const open = made.filter(({ isOpen }) => isOpen)
  if (!open.length) return null
  const takeBack = ({ id }: { id: string }) => post('/api/tools/undo', { id })
  // A later change may stand on an earlier one, which can be taken back only then.
  const takeAllBack = async () => {
    for (const change of made.toReversed())
      await takeBack(change).catch((error) => {
        if (change.isOpen) throw error
      })
  }
  return (
    <ul className="activity-undos" aria-label="Changes that can be undone">
      {open.map((change) => (
        <li key={change.id}>
          <bdi>{change.changed}</bdi>{' '}
          <button
            type="button"
            className="link"
            aria-label={`Undo: ${change.changed}`}
            disabled={!!busy}
            onClick={() => run('undo', () => takeBack(change), 'Undone')}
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
            onClick={() => run('undo', takeAllBack, 'Undone')}
          >
            Undo all
          </button>
        </li>
      )}
    </ul>
  )
}

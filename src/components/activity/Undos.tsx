import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { changesLeft, changesOf } from '../../store/undos.ts'
import { useWork } from '../widgets/work.ts'
import './activity.css'

interface UndosProps {
  message: Parameters<typeof changesOf>[0]
  /** The chat whose newest message it is. */
  newestOf?: string
}

/** What was changed after strangers' words were read, as long as it can be taken back. */
export function Undos({ message, newestOf }: UndosProps) {
  const { busy, run } = useWork()
  const undos = useAppStore((state) => state.undos)
  const ofChat = undos.filter(({ chatId }) => chatId && chatId === newestOf)
  const messages = useAppStore(({ paneChats }) =>
    ofChat.length ? paneChats[newestOf!]?.messages : undefined,
  )
  const made = [...(messages ? changesLeft(messages, ofChat) : []), ...changesOf(message, undos)]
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

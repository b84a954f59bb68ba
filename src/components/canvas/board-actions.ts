import { type ChatCanvasCard, NEW_CHECKLIST } from '../../../common/canvas.ts'
import { Limiter } from '../../../common/limits.ts'
import { api } from '../../api/client.ts'
import { refresher } from '../../store/joined.ts'
import { useAppStore } from '../../store/store.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

const NEW_CARDS = {
  note: { title: 'New note', body: '' },
  checklist: { title: 'New checklist', body: NEW_CHECKLIST },
}
const FIRST_PLACE = 40
const NEXT_PLACE = 20
const COPY_SHIFT = 24
const SENT_BODY = 500

export type NewCardType = keyof typeof NEW_CARDS
export type BoardActions = ReturnType<typeof boardActions>

export const placeOfNewCard = (count: number) => FIRST_PLACE + NEXT_PLACE * count

function boardAsMessage(cards: ChatCanvasCard[]): string {
  if (!cards.length) return 'Canvas board is empty. Give me a plan on the board.'
  const lines = cards
    .toSorted((a, b) => Number(b.pinned) - Number(a.pinned))
    .map(({ title, pinned, body }) => `- ${title}${pinned ? ' [pinned]' : ''}: ${body.slice(0, SENT_BODY)}`)
  return `Canvas board (pinned first):\n${lines.join('\n')}\n\nWork on this board with me.`
}

/** What the person can do on a chat's board. Each tells its outcome in a toast, and gives whether it succeeded. */
export function boardActions(chatId: string) {
  const { toast, offerUndo, loadCanvas, sendToChat } = useAppStore.getState()
  const cards = () => useAppStore.getState().canvasBoards[chatId]?.cards ?? []
  // Members of an organisation get no events of boards.
  const refresh = refresher(() => loadCanvas(chatId))
  // Quick moves must arrive in their order.
  const line = new Limiter(1)

  async function perform(work: Promise<unknown>, success?: string): Promise<boolean> {
    if (!(await toastFailure(work))) return false
    if (success) toast(success, 'ok')
    await refresh()
    return true
  }

  const change = (method: 'POST' | 'PATCH' | 'DELETE', path: string, body?: object, success?: string) =>
    perform(
      line.run(() => api(`/api/chats/${chatId}/canvas${path}`, { method, body })),
      success,
    )

  return {
    create(type: NewCardType, typedTitle: string, place: number) {
      const { title, body } = NEW_CARDS[type]
      return change(
        'POST',
        '/cards',
        { type, title: typedTitle.trim() || title, body, x: place, y: place },
        'Card created',
      )
    },
    update: (id: string, patch: Partial<ChatCanvasCard>, success?: string) =>
      change('PATCH', `/cards/${id}`, patch, success),
    duplicate({ versions: _, ...card }: ChatCanvasCard) {
      const copy = {
        ...card,
        title: `${card.title} copy`,
        x: card.x + COPY_SHIFT,
        y: card.y + COPY_SHIFT,
        links: [],
      }
      return change('POST', '/cards', copy, 'Card duplicated')
    },
    async remove(id: string): Promise<boolean> {
      if (!(await change('DELETE', `/cards/${id}`))) return false
      offerUndo('Card deleted', () => change('POST', `/cards/${id}/bring-back`))
      return true
    },
    setContext: (enabled: boolean) =>
      change('POST', '/context', { enabled }, `Board context ${enabled ? 'on' : 'off'}`),
    send: () =>
      perform(sendToChat(chatId, boardAsMessage(cards()), [], { toolsOn: true }), 'Board sent to chat'),
  }
}

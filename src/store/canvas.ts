import type { ChatCanvas } from '../../common/canvas.ts'
import { api } from '../api/client.ts'
import { keepSame } from './lists.ts'
import { isLimitedWebUser } from './start.ts'
import { type AppState, atStart, onEvents, type Patch, type Slice } from './state.ts'

export type ShownBoard = Omit<ChatCanvas, 'owner'>

interface CanvasSlice {
  /** The boards that were read, by chat id. */
  canvasBoards: Record<string, ShownBoard | undefined>
  loadCanvas(chatId: string): Promise<void>
}

/** Answers and events overtake each other: the later board stays. */
function withBoard(state: AppState, board: ShownBoard): Patch {
  const { canvasBoards } = state
  const known = canvasBoards[board.chatId]
  if (known && known.updatedAt >= board.updatedAt) return state
  return { canvasBoards: { ...canvasBoards, [board.chatId]: keepSame(known, board) } }
}

const without = ({ canvasBoards }: AppState, chatIds: string[]): Patch => ({
  canvasBoards: Object.fromEntries(Object.entries(canvasBoards).filter(([id]) => !chatIds.includes(id))),
})

export const canvas: Slice<CanvasSlice> = (set) => ({
  canvasBoards: {},
  async loadCanvas(chatId) {
    const { owner: _, ...board } = await api<ChatCanvas>(`/api/chats/${chatId}/canvas`)
    set((state) => withBoard(state, board))
  },
})

atStart({
  load: async ({ chatId, canvasBoards, loadCanvas }) => chatId && canvasBoards[chatId] && loadCanvas(chatId),
})

onEvents({
  'canvas.updated': (board, set) => set((state) => withBoard(state, board)),
  // Members of an organisation get no events of boards: they see a model's cards when its answer ends.
  'msg.done'({ chatId }, _, get) {
    const { web, canvasBoards, loadCanvas } = get()
    if (isLimitedWebUser(web) && canvasBoards[chatId]) loadCanvas(chatId).catch(() => {})
  },
  'chat.deleted': ({ chatId }, set) => set((state) => without(state, [chatId])),
  'chats.bulk': ({ deleted }, set) => set((state) => without(state, deleted)),
})

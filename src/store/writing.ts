import { errorText } from '../../common/text.ts'
import { api } from '../api/client.ts'
import type { Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends WritingSlice {}
}

/** The panel that polishes a draft. */
export interface Writing {
  open: boolean
  busy: boolean
  error: string
  variants: unknown[]
  /** Number of words before. */
  before: number
  /** The text being polished, and where it stands in the message box. */
  selection: string
  start: number
  end: number
  presets: string[]
  custom: string
}

interface Polish {
  selection: string
  start?: number
  end?: number
  presets?: string[]
  custom?: string
}

interface Rewrite {
  variants?: unknown[]
  before?: number
}

interface WritingSlice {
  writing: Writing
  setWriting(patch: Partial<Writing>): void
  closeWriting(): void
  /** Asks for other versions of a text. Never fails: `writing.error` says what went wrong. */
  polishDraft(polish: Polish): Promise<Rewrite | null>
}

export const writing: Slice<WritingSlice> = (set, get) => ({
  writing: {
    open: false,
    busy: false,
    error: '',
    variants: [],
    before: 0,
    selection: '',
    start: 0,
    end: 0,
    presets: ['shorter', 'warmer', 'clearer'],
    custom: '',
  },

  setWriting: (patch) => set(({ writing }) => ({ writing: { ...writing, ...patch } })),
  closeWriting: () => get().setWriting({ open: false, busy: false, error: '' }),

  async polishDraft({ selection, start = 0, end, presets, custom }) {
    const { setWriting, writing } = get()
    if (!selection.trim()) {
      setWriting({ error: 'Write something to polish first.' })
      return null
    }
    setWriting({
      open: true,
      busy: true,
      error: '',
      variants: [],
      selection,
      start,
      end: end ?? start + selection.length,
      presets: presets ?? writing.presets,
      custom: custom ?? '',
    })
    try {
      const body = { text: selection, presets, custom }
      const reply = await api<Rewrite>('/api/writing/rewrite', { method: 'POST', body, long: true })
      const words = selection.match(/\S+/g)!.length
      setWriting({ busy: false, variants: reply.variants ?? [], before: reply.before ?? words })
      return reply
    } catch (error) {
      setWriting({
        busy: false,
        error: errorText(error) || 'Polish draft failed. Your draft is unchanged.',
      })
      return null
    }
  },
})

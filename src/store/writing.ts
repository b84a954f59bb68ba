import { errorText } from '../../common/errors.ts'
import {
  NOTHING_TO_POLISH,
  POLISH_FAILED,
  type PresetKey,
  type Rewrite,
  TONES,
} from '../../common/writing.ts'
import { post } from '../api/client.ts'
import type { Slice } from './state.ts'

interface Polish {
  /** The chat whose draft is polished; null for the empty one. */
  chatId: string | null
  /** The text being polished, and where it begins in the draft. */
  selection: string
  start: number
  presets: PresetKey[]
  custom: string
}

/** The panel that polishes a draft. */
interface Writing extends Polish, Rewrite {
  open: boolean
  busy: boolean
  error: string
}

interface WritingSlice {
  writing: Writing
  closeWriting(): void
  /** Asks for other versions of a text. Never fails: `writing.error` says what went wrong. */
  polishDraft(polish: Polish): Promise<void>
}

export const writing: Slice<WritingSlice> = (set) => {
  const change = (patch: Partial<Writing>) => set(({ writing }) => ({ writing: { ...writing, ...patch } }))
  /** The panel can be closed and opened on another text while a request is under way. */
  let newest: Polish | undefined

  return {
    writing: {
      open: false,
      busy: false,
      error: '',
      variants: [],
      before: 0,
      chatId: null,
      selection: '',
      start: 0,
      presets: TONES,
      custom: '',
    },

    closeWriting: () => change({ open: false, busy: false, error: '' }),

    async polishDraft(polish) {
      const { selection: text, presets, custom } = polish
      if (!text.trim()) return change({ error: NOTHING_TO_POLISH })
      newest = polish
      change({ ...polish, open: true, busy: true, error: '', variants: [], before: 0 })
      const body = { text, presets, custom }
      const outcome = await post<Rewrite>('/api/writing/rewrite', body).catch((error) => ({
        error: errorText(error) || POLISH_FAILED,
      }))
      if (newest === polish) change({ ...outcome, busy: false })
    },
  }
}

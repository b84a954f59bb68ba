import type { ServerEvents } from '../../common/events.ts'
import type { Appearance } from '../../common/settings.ts'
import { NARROW_WIDTH, PANELS_FIT_WIDTH } from '../constants.ts'
import { onSpeaking } from './speech.ts'
import type { Slice } from './state.ts'

/** `good` is the core's word for `ok`. */
type ToastKind = 'info' | 'ok' | 'bad' | 'good'

interface Toast {
  text: string
  kind: ToastKind
  at: number
  action?: ToastAction
  /** How long a toast shows that comes back when another takes its place too early. */
  time?: number
}

interface ToastAction {
  label: string
  run(): unknown
}

interface ToastOptions {
  /** Milliseconds for which the toast shows, also when others come in between. */
  time?: number
  /** A button beside the text, such as "Undo". */
  action?: ToastAction
}

/** Which panels and dialogs show. */
export interface Ui {
  sidebar: boolean
  /** The right-hand panel, by the name under which it is registered. */
  right: string | null
  /** Counts the calls for a panel, also for the one that shows. */
  panelCalls: number
  settings: boolean
  settingsTab: string
  /** An appearance that shows already while it is being saved. */
  pickedAppearance?: Appearance
  /** The agent that the agents panel shows. */
  agentId: string | null
  /** The searchable keyboard help. */
  shortcuts: boolean
  /** A sign-in to the code host that is under way. */
  github: ServerEvents['auth.github'] | null
  toast: Toast | null
  searchOpen: boolean
  findFiles?: boolean
  decks?: boolean
  /** The agents panel shows its form for a new agent. */
  newAgent?: boolean
  speaking: boolean
  dictating: boolean
  /** A message to scroll to. */
  jumpMsgId?: string
  /** The title of the section that the settings open at, ready for typing; without one they open at the top. */
  settingsSection?: string
  /** The picture that was picked in the search. */
  foundImage?: { id: string; name: string }
  /** The deck that Deck Studio is to open on. */
  deckId?: string | null
  /** A date that the calendar turns to. */
  scheduleDate?: string
  /** The panel of the voice conversation shows. The conversation goes on without it. */
  voiceOpen?: boolean
  /** The board of the open chat shows; it stays open across chats. */
  canvas?: boolean
}

interface ScreenSlice {
  ui: Ui
  paletteOpen: boolean
  /** The list of key bindings. */
  shortcutsOpen: boolean
  /** A message to scroll to and tint, at the words that were searched for; whoever has shown it clears it. */
  highlight: { chatId: string; messageId: string; words?: string; at: number } | null
  /** The newest "Undo" of a toast, which may be gone from the screen. */
  offer: { text: string; at: number; run(): Promise<unknown> } | null
  setUi(patch: Partial<Ui>): void
  /** Tells what has gone, with "Undo". `run` fails, or gives false, where nothing came back. */
  offerUndo(text: string, run: () => unknown, options?: { kind?: ToastKind; time?: number }): void
  toast(text: string, kind?: ToastKind, options?: ToastOptions): void
  setPaletteOpen(open: boolean): void
  togglePalette(): void
  setShortcutsOpen(open: boolean): void
}

const TOAST_TIME = 4600
/** Long enough to notice a mistake. */
const ACTION_TIME = 8000
const LOOK_AGAIN = 500

/** Of several "Undo" in a row only the last one's thing is known to whoever reads it. */
const isOutdatedBy = (toast: Toast, action?: ToastAction) =>
  !!action && action.label === toast.action?.label && toast.time === ACTION_TIME

/** Somebody is about to press the toast's button. */
const isReached = () => !!globalThis.document?.querySelector('.frame-toast :is(:focus, :hover)')

const width = globalThis.innerWidth ?? Number.POSITIVE_INFINITY

export const screen: Slice<ScreenSlice> = (set, get) => {
  let interrupted: Toast[] = []
  onSpeaking((speaking) => get().setUi({ speaking }))
  return {
    ui: {
      sidebar: width > NARROW_WIDTH,
      right: width >= PANELS_FIT_WIDTH ? 'agents' : null,
      panelCalls: 0,
      settings: false,
      settingsTab: 'accounts',
      agentId: null,
      shortcuts: false,
      github: null,
      toast: null,
      searchOpen: false,
      speaking: false,
      dictating: false,
    },
    paletteOpen: false,
    shortcutsOpen: false,
    highlight: null,
    offer: null,

    setUi: (patch) =>
      set(({ ui }) => ({ ui: { ...ui, ...patch, panelCalls: ui.panelCalls + (patch.right ? 1 : 0) } })),

    toast(text, kind = 'info', { action, time = action && ACTION_TIME } = {}) {
      const { setUi, toast: show, ui } = get()
      const before = ui.toast
      if (before?.time && Date.now() - before.at < before.time / 2) interrupted.push(before)
      interrupted = interrupted.filter((earlier) => !isOutdatedBy(earlier, action))
      const toast = { text, kind, action, time, at: Date.now() }
      setUi({ toast })
      const end = () => {
        const shown = get().ui.toast
        if (shown && shown !== toast) return
        if (shown && isReached()) return void setTimeout(end, LOOK_AGAIN)
        const next = interrupted.shift()
        if (next) show(next.text, next.kind, next)
        else if (shown) setUi({ toast: null })
      }
      setTimeout(end, time ?? TOAST_TIME)
    },

    offerUndo(text, bringBack, { kind, time } = {}) {
      const run = async () => {
        set({ offer: null })
        if ((await bringBack()) !== false) get().toast(`Undone: ${text}`, 'ok')
      }
      set({ offer: { text, at: Date.now(), run } })
      get().toast(text, kind, { action: { label: 'Undo', run }, time })
    },

    // The list that was opened over the palette goes with it.
    setPaletteOpen: (open) => set({ paletteOpen: open, ...(!open && { shortcutsOpen: false }) }),
    togglePalette: () => get().setPaletteOpen(!get().paletteOpen),
    setShortcutsOpen: (open) => set({ shortcutsOpen: open }),
  }
}

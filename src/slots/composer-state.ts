import type { KeyboardEvent, RefObject } from 'react'
import type { FileMeta } from '../../common/files.ts'
import type { DictationState } from '../components/voice/use-dictation.ts'
import type { ComposerOptions } from '../store/composer-options.ts'
import type { TrackWish } from '../store/tutor.ts'

/**
 * What lasts only while one chat stays in its pane: which panels are open, what is under way. What
 * must be there again when the person comes back is an option.
 */
export interface ComposerFlags {
  /** Something else writes into the box, such as a dictation. */
  readOnly?: boolean
  /** The message goes out as soon as its files have been read. */
  waitsForFiles?: boolean
  mediaOpen?: boolean
  modesOpen?: boolean
  storyOpen?: boolean
  /** What the tutor's form holds; it outlasts closing the panel. */
  tutorWish?: TrackWish
  tutorPlanning?: boolean
  dictation?: DictationState
}

/** Gives true for a key that it took; that key then does nothing else. */
export type BoxKeys = (event: KeyboardEvent) => boolean

/** One message box with everything around it, as its controls and panels see it. */
export interface ComposerState {
  /** The chat that it writes to; null while that one does not exist yet. */
  chatId: string | null
  /** The id of that chat, which is made first where needed. The composer stays on as it is. */
  ensureChat(): Promise<string>
  /** Null outside split view. */
  paneIndex: number | null
  /** The keyboard and the rest of the window work with this message box. */
  isFocused: boolean
  isAnswering: boolean
  isPrivate: boolean

  /** Replaces what is typed (`useTyped`), by another text or by what a function makes of the newest one. */
  setText(text: string | ((text: string) => string)): void
  /** The text area. It keeps `selectionStart` and `selectionEnd` while the focus is elsewhere. */
  box: RefObject<HTMLTextAreaElement | null>
  /** What hears the keys first; `useBoxKeys` enters it. */
  boxKeys: Set<BoxKeys>

  /** They join the message of this chat, or of the one that is on its way to its place. */
  uploadFiles(files: Iterable<File>, meantFor?: Promise<string | null>): Promise<void>
  addFiles(files: FileMeta[]): void

  /** The chat's own choices, laid over what the settings say. */
  options: ComposerOptions
  setOptions(change: ComposerOptions): void
  flags: ComposerFlags
  setFlags(change: ComposerFlags): void

  canSend: boolean
  /** Sends what is in the box at this moment, also right after `setText`. */
  send(): void
}

/** A message on its way. The person may have left its chat before it has arrived. */
export interface Outgoing {
  chatId: string
  isPrivate: boolean
  /** What was typed, below the quote if there is one. */
  text: string
  attachmentIds: string[]
  options: ComposerOptions
  /** The message goes to the chats of both panes. */
  toAll: boolean
}

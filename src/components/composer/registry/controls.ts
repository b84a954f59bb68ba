/**
 * The row under the message box, from start to end. A control is a component without props in a file of its
 * own: `useComposer()` gives it the text, the files and the options of the next message, and it returns null
 * where it has no place. Send and what belongs to it stand behind the row and always stay in view.
 */
import type { ComponentType } from 'react'
import { Attach } from '../controls/Attach.tsx'
import { Effort } from '../controls/Effort.tsx'
import { ReplyLanguage } from '../controls/ReplyLanguage.tsx'
import { Tools } from '../controls/Tools.tsx'

export const controls: ComponentType[] = [Attach, Tools, Effort, ReplyLanguage]

/**
 * What draws a file of a sent message in place of the plain chip: the first entry that fits. A view usually
 * draws `AttachmentChip` (widgets/), with its own buttons as children, and what these open below it.
 */
import type { ComponentType } from 'react'
import type { Attachment } from '../../common/chats/messages.ts'
import { slot } from './slot.ts'

export interface AttachmentProps {
  attachment: Attachment
  chatId: string
}

interface AttachmentView {
  fits(attachment: Attachment): boolean
  view: ComponentType<AttachmentProps>
}

export const attachmentViews = slot<AttachmentView>()

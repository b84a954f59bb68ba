import { isDirectMedia } from '../../common/media/messages.ts'
import {
  DirectChoice,
  directHint,
  directPlaceholder,
  MediaButton,
  toMediaPc,
  toMediaPcOffline,
} from '../components/media/controls.tsx'
import { DirectNotes, TryAgain } from '../components/media/direct-reply.tsx'
import { ImageAttachment } from '../components/media/ImageAttachment.tsx'
import { hasMediaJobs, MediaQueueStrip, mediaQueueRow } from '../components/media/MediaQueueStrip.tsx'
import { attachmentViews } from '../slots/attachments.ts'
import { choices, composerPanels, controls, hints, placeholders, waysOfSending } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { answerActions, answerNotes, hiddenButtons } from '../slots/messages.ts'
import { partViews } from '../slots/parts.ts'
import { runStrips, statusRows } from '../slots/runs.ts'

partViews.media = later(() => import('../components/media/MediaPart.tsx'), 'MediaPart')
attachmentViews.add(200, { fits: ({ id, kind }) => !!id && kind === 'image', view: ImageAttachment })

controls.add(1200, MediaButton)
composerPanels.belowBox.add(700, {
  view: later(() => import('../components/media/MediaSettings.tsx'), 'MediaSettings'),
  isShown: ({ flags }) => flags.mediaOpen,
  hostOnly: true,
})

choices.add(1800, DirectChoice)
hints.add(300, directHint)
placeholders.add(100, directPlaceholder)
waysOfSending.add(50, toMediaPcOffline)
waysOfSending.add(300, toMediaPc)

answerNotes.add(500, DirectNotes)
answerActions.add(500, TryAgain)
hiddenButtons.add(100, { fits: isDirectMedia, buttons: ['branch', 'edit'] })

runStrips.add(100, { view: MediaQueueStrip, hasRuns: hasMediaJobs })
statusRows.add(100, mediaQueueRow)

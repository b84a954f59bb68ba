import { cutEnd } from '../../common/text.ts'
import type { Tool } from '../../common/tools.ts'
import { startNarration } from '../voice/narration.ts'
import { fields, ofGroup, optionalText, text } from './arguments.ts'

const LABEL_LENGTH = 50

const makeNarration: Tool = {
  name: 'make_narration',
  risk: 'read',
  description:
    "Narrate text in the owner's own voice (an AI voice cloned on the media PC from the owner's Dictate recordings) and post it in this chat. Use it whenever the owner asks for narrated content, a voice-over or something read in their voice. To read something aloud just now, write it as your answer instead. For a narrated video, make the video first with make_media and pass its file id (f_…) as video_file_id. Returns at once; the result shows up in the chat in about a minute.",
  parameters: fields(['text'], {
    text: text('The exact words to say'),
    video_file_id: text('Optional: a video file id to lay the narration over'),
  }),
  label: ({ text }) => `Narrate: ${cutEnd(optionalText(text), LABEL_LENGTH)}`,
  async run({ text, video_file_id }, { app, chatId }) {
    await startNarration(app, { chatId, text: optionalText(text), videoId: optionalText(video_file_id) })
    return "Started. The narration in the owner's voice will appear in this chat by itself in about a minute. Tell the user that in one short sentence; don't wait for it."
  },
}

export const voiceTools = ofGroup('pc', [makeNarration])

import { THEME_IDS } from '../../common/decks.ts'
import { fields, ofGroup, optionalText, text, whole } from './arguments.ts'
import { attachedId } from './attached-file.ts'
import { fileIdOf } from './named-document.ts'

/** The deck is saved also after a time-out, so a model that tried again would make a second one. */
const TIMEOUT_MS = 15 * 60_000

export const deckTools = ofGroup('agents', [
  {
    name: 'make_deck',
    risk: 'read',
    description:
      'Create an editable slide deck from a title, audience, goal, optional source chat or file, slide count and theme. Crouton drafts the outline, bullets and speaker notes; the deck is saved and can be edited in Deck Studio and exported as a real PPTX file.',
    parameters: fields(['title', 'goal'], {
      title: text('Deck title'),
      audience: text('Who the presentation is for'),
      goal: text('What the presentation should achieve'),
      slide_count: whole('Number of slides (1-30, default 8)'),
      theme: { type: 'string', enum: THEME_IDS, description: 'Slide theme' },
      source_chat_id: text('Chat id to use as source material'),
      source_file_id: text('Uploaded file id to use as source material'),
      source_text: text('Raw source text to base the deck on'),
    }),
    label: ({ title, goal }) => `Make deck: ${title || goal || ''}`,
    timeoutMs: TIMEOUT_MS,
    async run(args, ctx) {
      const { app, owner, signal } = ctx
      const request = {
        title: args.title,
        audience: args.audience,
        goal: args.goal,
        slideCount: args.slide_count,
        theme: args.theme,
        sourceChatId: args.source_chat_id,
        sourceFileId: await fileIdOf(attachedId(optionalText(args.source_file_id), ctx), ctx),
        sourceText: args.source_text,
      }
      const { id, title, slides, theme, note } = await app.decks.generate(request, owner, signal)
      const text = note
        ? `${note}\nTell the person so. The deck is saved in Deck Studio as "${title}", where the rest can be filled in by hand.`
        : `Deck "${title}" created with ${slides.length} slides (theme ${theme}). Open it in Deck Studio to edit, present, or export as PPTX.`
      return {
        text,
        meta: { deckId: id, title, slideCount: slides.length, theme },
      }
    },
  },
])

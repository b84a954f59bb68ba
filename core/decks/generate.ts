/** Has a model write a deck. It fails only when it is stopped: at worst the deck is a plain outline, and a note says so. */
import type { App } from '../../common/app.ts'
import { DEFAULT_SLIDES, type DeckContent, MAX_SLIDES } from '../../common/decks.ts'
import { errorText } from '../../common/errors.ts'
import { clamp } from '../../common/numbers.ts'
import { isRecord } from '../../common/records.ts'
import { askRung, type LadderRung, modelLadder, walkLadder } from '../models/ladder.ts'
import { ModelError } from '../models/model-error.ts'
import { jsonOf } from '../models/read-reply.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import {
  MAX_AUDIENCE,
  MAX_GOAL,
  MAX_TITLE,
  normalizeTheme,
  singleLine,
  textWithin,
  validateDeck,
  validateSource,
} from './model.ts'
import { type DeckBrief, ensureSlideCount, fallbackDeck } from './outline.ts'
import { type SourceRequest, sourceRecord, sourceTextFor, usableSources } from './source.ts'

export interface DeckRequest extends SourceRequest {
  title?: unknown
  audience?: unknown
  goal?: unknown
  theme?: unknown
  slideCount?: unknown
  slide_count?: unknown
  /** Recorded in place of the sources that the request names. */
  source?: unknown
}

const MAX_TOKENS = 8000
const SECOND_ATTEMPT = 'Your previous output was not valid JSON. Return only the JSON object.'

export async function generateDeck(
  app: App,
  request: DeckRequest,
  owner?: string | null,
  signal?: AbortSignal,
): Promise<{ deck: DeckContent; note?: string }> {
  const sources = usableSources(app.store, request, owner)
  const brief = briefOf({ ...request, source: request.source ?? sourceRecord(app.store, sources) })
  const prompt = promptFor(brief, await sourceTextFor(app.store, sources))

  const run = { ladder: await modelLadder(app), owner, signal }
  const write = async (rung: LadderRung, prompt: string) => {
    const request = { prompt, kind: 'deck', maxTokens: MAX_TOKENS, reasoningEffort: 'medium' } as const
    return parseModelDeck(await askRung(app, run, rung, request), brief)
  }
  try {
    const deck = await walkLadder(run, (rung) =>
      write(rung, prompt).catch((error) => {
        if (error instanceof ModelError) throw error
        return write(rung, `${prompt}\n\n${SECOND_ATTEMPT}`)
      }),
    )
    const written = deck.slides.length
    const missing =
      written < brief.slideCount &&
      `The model wrote only ${written} of ${brief.slideCount} slides; the others are placeholders.`
    return { deck: ensureSlideCount(deck, brief.slideCount), ...(missing && { note: missing }) }
  } catch (error) {
    signal?.throwIfAborted()
    const note = `No model wrote this deck, so it is an empty outline. ${hideSecrets(app, errorText(error))}`
    return { deck: fallbackDeck(brief), note }
  }
}

function briefOf(request: DeckRequest): DeckBrief {
  const count = Number(textWithin(request.slideCount ?? request.slide_count)) || DEFAULT_SLIDES
  return {
    title: singleLine(request.title, MAX_TITLE) || 'Untitled deck',
    audience: singleLine(request.audience, MAX_AUDIENCE),
    goal: singleLine(request.goal, MAX_GOAL),
    theme: normalizeTheme(request.theme, true),
    slideCount: clamp(Math.floor(count), 1, MAX_SLIDES),
    source: validateSource(request.source),
  }
}

function promptFor({ title, audience, goal, slideCount, theme }: DeckBrief, material: string): string {
  return [
    'You are Deck Studio. Create a slide deck as ONLY a JSON object matching this schema:',
    '{"title":"string","audience":"string","goal":"string","theme":"midnight|light|forest|sunset","slides":[{"title":"string","bullets":["string"],"notes":"string","layout":"title|title-content|section"}]}',
    `Title: ${title}`,
    `Audience: ${audience || '(not given)'}`,
    `Goal: ${goal || title}`,
    `Slide count: exactly ${slideCount}`,
    `Theme: ${theme}`,
    'Rules: exactly that many slides; first slide layout "title", others "title-content"; each slide 2-4 bullets, each bullet under 200 characters; notes 1-2 sentences; no markdown, no extra text, only the JSON object.',
    ...(material ? ['Source material:', material] : []),
  ].join('\n')
}

/** What the model wrote holds over the brief, but for the number of slides. */
function parseModelDeck(text: string, brief: DeckBrief): DeckContent {
  const answer = jsonOf(text)
  if (!isRecord(answer)) throw new Error('Model did not return a JSON object.')
  const deck = {
    title: answer.title || brief.title,
    audience: answer.audience ?? brief.audience,
    goal: answer.goal ?? brief.goal,
    theme: answer.theme || brief.theme,
    slides: answer.slides,
    source: brief.source,
  }
  return validateDeck(deck, { clamp: true })
}

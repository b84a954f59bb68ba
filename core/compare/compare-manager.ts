import type { App } from '../../common/app.ts'
import type { CompareRun } from '../../common/compare.ts'
import { uid } from '../../common/ids.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { MODEL_REF } from '../../common/models/shapes.ts'
import { visible } from '../../common/owners.ts'
import { is } from '../../common/shape.ts'
import { asText } from '../../common/text.ts'
import { nameNewChat } from '../chats/title.ts'
import { optional } from '../store/form.ts'
import { ATTACHMENTS, TEXT, USAGE } from '../store/forms.ts'
import { assertNotStopped } from '../studies/run.ts'
import { StudyRuns } from '../studies/study-runs.ts'
import { publishStatus, stopColumn, writeColumn } from './columns.ts'
import { type CompareRequest, filesOf, messagesFor, modelsOf } from './request.ts'
import { type Column, type Compare, publicRun } from './run.ts'

const COLUMN = { model: is.required(MODEL_REF), text: TEXT, status: 'error', usage: USAGE, error: null }

/** Sends one prompt to several models at once. A run is kept, but never picked up again after a restart. */
export class CompareManager {
  app: App
  runs: StudyRuns<Compare>

  constructor(app: App) {
    this.app = app
    this.runs = new StudyRuns<Compare>(app, {
      noun: 'compare',
      folder: 'compares',
      unsaved: ['calls'],
      form: { prompt: '', attachments: optional(ATTACHMENTS), models: [COLUMN] },
      isWhole: ({ models }) => models.length > 0,
      withoutLadder: true,
      watched: true,
      async pipeline(runs, run): Promise<undefined> {
        await Promise.all(run.models.map((_, index) => writeColumn(runs, run, index)))
        delete run.calls
        assertNotStopped(run)
      },
      announce: ({ events }, run) =>
        events.emit(run.status === 'done' ? 'compare.done' : 'compare.created', publicRun(run)),
    })
  }

  /** Returns when every column has ended. */
  async createRun(request: CompareRequest): Promise<CompareRun> {
    const { app } = this
    const { chatId = null, prompt, blind = false, shuffled, owner = null } = request
    const files = filesOf(app, request)
    if (!prompt && !files.length) throw new Error('Give a prompt to compare.')
    const models = modelsOf(request.models)
    for (const model of models) await app.models.assertAllowed(model)
    const messages = await messagesFor(app, request, files, models[0])

    const run = this.runs.start({
      id: uid('cmp_'),
      chatId,
      prompt,
      ...(files.length && { attachments: files }),
      blind,
      blindRevealed: false,
      voted: false,
      winnerIndex: null,
      status: 'running',
      stage: 'running',
      createdAt: Date.now(),
      owner,
      models: (shuffled ? shuffle(models) : models).map(newColumn),
      calls: {
        messages,
        reasoningEffort: request.reasoningEffort,
        streams: models.map(() => ({ stopper: new AbortController(), sent: 0 })),
      },
    })
    nameNewChat(app, chatId, prompt)
    await run.work
    return publicRun(run)
  }

  async getRaw(id: string, owner?: string) {
    return visible(await this.runs.find(id), owner)
  }

  /** Also of an earlier launch. */
  async newestOf(chatId: string | null, owner?: string): Promise<CompareRun | null> {
    await this.runs.loadFromDisk()
    const runs = this.runs.list(owner).filter((run) => chatId && run.chatId === chatId)
    const newest = runs.toSorted((a, b) => b.createdAt - a.createdAt)[0]
    return newest ? publicRun(newest) : null
  }

  get = async (id: string, owner?: string): Promise<CompareRun> => publicRun(await this.getRaw(id, owner))

  async stop(id: string, index: unknown, owner?: string): Promise<CompareRun> {
    const run = await this.getRaw(id, owner)
    stopColumn(this.runs, run, columnNumber(run, index, 'index must be a model column number.'))
    return publicRun(run)
  }

  /** Without a winner it is a tie. Either shows the names, and takes the place of an earlier vote. */
  async vote(id: string, winner: unknown, owner?: string): Promise<CompareRun> {
    const run = await this.getRaw(id, owner)
    const refusal = 'winnerIndex must be a model column or null for a tie.'
    const winnerIndex = winner == null ? null : columnNumber(run, winner, refusal)
    Object.assign(run, { winnerIndex, voted: true, blindRevealed: true })
    publishStatus(this.runs, run)
    return publicRun(run)
  }

  /** Posts the winning answer into the run's chat, every time that it is called. */
  async use(id: string, owner?: string) {
    const { chatId, winnerIndex, models, prompt, attachments } = await this.getRaw(id, owner)
    if (winnerIndex == null) throw new Error('Pick a winner first.')
    const { text, model } = models[winnerIndex]
    if (!text) throw new Error('The winner has no answer to post.')
    const note = await this.app.chats.postNote(chatId, text, {
      source: 'compare',
      model,
      meta: { compareId: id, compared: { text: prompt, attachments } },
    })
    return { messageId: note?.id ?? null, chatId, winnerIndex }
  }
}

const newColumn = (model: ModelRef): Column => ({
  model,
  status: 'running',
  text: '',
  usage: null,
  startedAt: Date.now(),
  endedAt: null,
  error: null,
})

const shuffle = (models: ModelRef[]): ModelRef[] =>
  models
    .map((model) => ({ model, lot: Math.random() }))
    .sort((a, b) => a.lot - b.lot)
    .map(({ model }) => model)

function columnNumber({ models }: Compare, given: unknown, refusal: string): number {
  const index = models.findIndex((_, index) => String(index) === asText(given).trim())
  if (index < 0) throw new Error(refusal)
  return index
}

import type { App } from '../../common/app.ts'
import { messageText } from '../../common/chats/message-text.ts'
import { uid } from '../../common/ids.ts'
import { is } from '../../common/shape.ts'
import { hasEnded } from '../../common/studies.ts'
import { maybe } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'
import { assertNotStopped, type Live } from '../studies/run.ts'
import { StudyRuns } from '../studies/study-runs.ts'
import { extractClaims, splitSentences } from './claims.ts'
import { checkClaim } from './judge.ts'
import { publicRun, type Verification } from './run.ts'

export interface WhichAnswer {
  chatId: string
  msgId: string
  /** The chat's owner when absent. */
  owner?: string | null
}

const CLAIM = {
  claim: TEXT,
  kind: maybe(''),
  sentence: maybe(''),
  verdict: maybe(''),
  quote: maybe(''),
  url: maybe(''),
  why: maybe(''),
}
const FORM = {
  chatId: TEXT,
  sentences: is.required(is.list(is.text)),
  claims: maybe([CLAIM]),
  current: null,
}

export const createVerifications = (app: App) =>
  new StudyRuns<Verification>(app, {
    noun: 'verification',
    quiet: true,
    watched: true,
    folder: 'verifications',
    unsaved: ['current', 'noFormat'],
    form: FORM,
    pipeline: processRun,
    ending: (_, run) => void (run.current = null),
    announce({ events }, run) {
      const moment = hasEnded(run) ? 'done' : run.status === 'queued' ? 'started' : 'progress'
      events.emit(`verification.${moment}`, publicRun(run))
    },
  })

export function verifyAnswer(app: App, { chatId, msgId, owner }: WhichAnswer): Live<Verification> {
  const { verifications: runs, store } = app
  const underWay = runs.list().find((run) => run.chatId === chatId && run.msgId === msgId && !hasEnded(run))
  // A check from an earlier launch may not have been picked up yet.
  if (underWay && !underWay.work) void runs.drive(underWay)
  if (underWay) return underWay

  const chat = store.getChat(chatId)
  const message = chat?.messages.find(({ id }) => id === msgId)
  const answer = messageText(message)
  if (!chat || !answer.trim()) throw new Error('That answer was not found.')
  const run = runs.start({
    id: uid('vf_'),
    chatId,
    msgId,
    mode: 'full',
    owner: owner ?? chat.owner ?? null,
    status: 'queued',
    stage: 'queued',
    answer,
    sentences: splitSentences(answer),
    claims: null,
    startedAt: Date.now(),
    endedAt: null,
    error: null,
    current: null,
  })
  if (message?.role === 'assistant') {
    message.verificationId = run.id
    store.saveChat(chat, true)
  }
  return run
}

/** Each step begins by saving what the one before it has found. */
async function processRun(runs: StudyRuns<Verification>, run: Live<Verification>): Promise<undefined> {
  function enter(status: 'extracting' | 'checking', current: number | null): void {
    assertNotStopped(run)
    Object.assign(run, { status, current })
    runs.enter(run, status)
  }

  if (!run.claims) {
    enter('extracting', null)
    run.claims = await extractClaims(runs.app, run)
  }
  for (const [index, claim] of run.claims.entries()) {
    if (claim.verdict !== 'pending') continue
    enter('checking', index)
    Object.assign(claim, await checkClaim(runs.app, run, claim.claim))
  }
}

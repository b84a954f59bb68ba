import type { App } from '../../common/app.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import type { Claim, Verdict, VerificationRun, VerificationSummary } from '../../common/verification.ts'
import { callLadder } from '../models/ladder.ts'
import type { Live } from '../studies/run.ts'

/** `current` is never saved. */
export type Verification = Omit<VerificationRun, 'summary'> & { mode: string }

const STRICT_JSON = { temperature: 0.2, response_format: { type: 'json_object' } }

export function publicRun(run: Verification): VerificationRun {
  const { id, chatId, msgId, status, answer, sentences, claims, startedAt, endedAt, error, owner } = run
  return {
    ...{ id, chatId, msgId, status, stage: run.stage || status, answer, sentences, claims },
    ...{ summary: summaryOf(claims ?? []), startedAt, endedAt, error, owner, current: run.current },
  }
}

function summaryOf(claims: Claim[]): VerificationSummary {
  const count = (...verdicts: Verdict[]) => claims.filter(({ verdict }) => verdicts.includes(verdict)).length
  return {
    total: claims.length,
    checked: count('verified', 'contradicted', 'unconfirmed'),
    verified: count('verified'),
    contradicted: count('contradicted'),
    unconfirmed: count('unconfirmed'),
    notCheckable: count('not-checkable'),
  }
}

/** One question down the ladder, until `read` keeps something of a reply. */
export function askForJson<Value>(
  app: App,
  run: Live<Verification>,
  { system, user }: { system: string; user: string },
  read: (reply: string) => Value | undefined,
): Promise<Value> {
  const prompt: ModelMessage[] = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ]
  return callLadder(app, run, {
    prompt,
    kind: 'verify',
    reasoningEffort: 'medium',
    extraBody: STRICT_JSON,
    read,
  })
}

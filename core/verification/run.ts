import type { App } from '../../common/app.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import type { Claim, Verdict, VerificationRun, VerificationSummary } from '../../common/verification.ts'
import { askRung, walkLadder } from '../models/ladder.ts'
import { withFormat } from '../studies/response-format.ts'
import { type Live, storedOf } from '../studies/run.ts'

/** `current` and `noFormat` are never saved. */
export type Verification = Omit<VerificationRun, 'summary'> & { mode: string; noFormat?: boolean }

const TEMPERATURE = 0.2
const JSON_MODE = { type: 'json_object' }

export function publicRun(run: Live<Verification>): VerificationRun {
  const { mode, noFormat, ...shown } = storedOf(run)
  return { ...shown, stage: run.stage || run.status, summary: summaryOf(run.claims ?? []) }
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
  return walkLadder(run, async (rung) => {
    const ask = (response_format?: object) =>
      askRung(app, run, rung, {
        prompt,
        kind: 'verify',
        reasoningEffort: 'medium',
        extraBody: { temperature: TEMPERATURE, response_format },
      })
    return read(await withFormat(run, JSON_MODE, ask))
  })
}

import { is } from '../../common/shape.ts'

const counts = is.required(is.list(is.number))
const { number, text } = is
const FIGURES = { requests: number, prompt: number, completion: number, reasoning: number, cost: number }
const BUCKET = is.record({ ...FIGURES, provider: text, id: text })
const TIMED = {
  ...FIGURES,
  provider: text,
  id: text,
  latency: is.required(is.record({ hist: counts, ttftHist: counts })),
}
const TIMED_BY_NAME = is.required(is.map(is.record(TIMED)))
const DAY = is.record({ ...TIMED, bySource: TIMED_BY_NAME, byModel: TIMED_BY_NAME })

/** What the ledger needs of `usage.json` in order to count on. */
export const SAVED_USAGE = is.record({
  since: number,
  total: BUCKET,
  models: is.map(BUCKET),
  chats: is.map(is.record({ self: is.required(BUCKET), agents: is.required(BUCKET) })),
  swarms: is.map(BUCKET),
  days: is.map(is.map(DAY)),
  budgetNotified: is.map(is.record({})),
})

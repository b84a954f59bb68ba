import { asText, cutLine, lines } from '../../common/text.ts'
import type { Tool, ToolArgs, ToolContext } from '../../common/tools.ts'
import { type BidRun, bidState, type LiveBid } from '../bids/run.ts'
import { ownUploads } from './agents/shared.ts'
import { fields, ofGroup, TEXT_LIST, text, textsOf } from './arguments.ts'
import { contextPathsOf, newStudy, restartLine, runTools } from './studies.ts'

/** Of the goal in the label of the step. */
const LABEL_LENGTH = 40

const bidPack: Tool = {
  name: 'bid_pack',
  work: 'starts',
  risk: 'agents',
  timeoutMs: 120_000,
  description:
    "Turn tender documents into a proposal package. Attach the RFP or specification, plus plans and prior proposals, through attachment_ids. Every requirement is extracted into a compliance matrix, a complete proposal with a pricing table is drafted, and anything missing or assumed is flagged. pricing_notes carry the numbers; any other price is marked [CONFIRM]. proposal.md, compliance-matrix.csv, pricing.csv and source-map.json go to Downloads (in web mode: the bid pack's download in the Agents panel). Returns at once; the proposal is posted in this chat.",
  parameters: fields(['goal'], {
    name: text('Short name, such as "Riverside RFP"'),
    goal: text('What the proposal is for, in full: the working model cannot see this chat'),
    attachment_ids: {
      ...TEXT_LIST,
      description: 'Upload ids (f_...) of the RFP, specification, plans and prior proposals',
    },
    context_paths: {
      ...TEXT_LIST,
      description:
        'Host only: folders or files on this PC, packed as context. Web users must use attachment_ids.',
    },
    pricing_notes: text("The user's numbers, as they gave them. Any other price is marked [CONFIRM]."),
  }),
  label: ({ name, goal }) => `Bid pack: ${asText(name) || cutLine(goal, LABEL_LENGTH)}`,
  async run(args, ctx) {
    const run = ctx.app.bids.start(await newRun(args, ctx))
    return { text: planOf(run), meta: { bidId: run.id } }
  },
}

async function newRun(args: ToolArgs, ctx: ToolContext): Promise<BidRun> {
  const contextPaths = await contextPathsOf(args.context_paths, ctx)
  const goal = asText(args.goal).trim() || asText(args.name).trim()
  if (!goal) throw new Error('Give a goal for the bid pack.')
  if (!textsOf(args.attachment_ids).length && !contextPaths.length)
    throw new Error('Attach the RFP/spec first (attachment_ids).')
  return {
    ...newStudy('bp_', args.name, goal, ctx),
    attachmentIds: (await ownUploads(args.attachment_ids, ctx)).map(({ id }) => id),
    contextPaths,
    pricingNotes: asText(args.pricing_notes),
  }
}

const planOf = (run: LiveBid) =>
  lines(
    `Bid pack "${run.name}" (${run.id}) is running. Plan:`,
    '1. Ingest the RFP/spec and plans.',
    '2. Extract every requirement as strict JSON, with its section and deadline.',
    '3. Draft cover, approach, qualifications and schedule, citing requirement IDs, plus a pricing table with numbers only from the notes, otherwise [CONFIRM].',
    '4. Check compliance in code: every must-have is mapped to a section or listed as missing.',
    '5. Merge into proposal.md and export it with compliance-matrix.csv, pricing.csv and source-map.json to Downloads.',
    restartLine(run),
    'Tell the user this plan in plain words and that they can follow it in the Agents panel; do not wait for it. bid_status shows progress and bid_stop cancels it.',
  )

function statusLine(run: BidRun): string {
  const { id, name, line, file, owner } = bidState(run)
  const place = file && (owner ? '; its files are under its note in the chat' : `, saved in ${file}`)
  return `- ${id} "${name}": ${line}${place || ''}${run.error ? `, error: ${run.error}` : ''}`
}

export const bidTools = ofGroup('agents', [
  bidPack,
  ...runTools<BidRun>({
    name: 'bid',
    noun: 'bid pack',
    runsOf: ({ bids }) => bids,
    status: 'Show the progress of running and recent bid packs, or of the one whose id (bp_...) is given.',
    stop: 'Stop a running bid pack (by id; with no id, the only one running).',
    describe: statusLine,
  }),
])

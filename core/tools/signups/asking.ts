/** The two steps of a sign-up that stop for the person, whatever is trusted. */
import { maskAfter } from '../../../common/mask.ts'
import { isRecord } from '../../../common/records.ts'
import { maskFieldValue } from '../../../common/recovery.ts'
import type { SignupStatus } from '../../../common/signups.ts'
import { asText, lines, splitAt } from '../../../common/text.ts'
import type { Caller, Tool, ToolArgs } from '../../../common/tools.ts'
import { browserOf, callerTab, chooseIdentity, openOwnTab } from '../../browser/callers.ts'
import { clean } from '../../signups/item.ts'
import { fields, TEXT_LIST, text, textParameters, whole } from '../arguments.ts'
import { refOf } from '../browser/actions.ts'
import { after, browserTool } from '../browser/step.ts'
import { findItem, isPrivate } from './queue.ts'

const STEP_TIME = 120_000

const UNSEEN =
  'No form was seen to go out; it may have been sent all the same. Read below what the page says now, and ask to submit again only when it shows that nothing was sent.'

const maskText = maskAfter(['password', 'passwd', 'pwd', 'secret'], '(from vault)')

function masked(value: unknown): unknown {
  if (typeof value === 'string') return maskText(value)
  if (Array.isArray(value)) return value.map(masked)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, maskFieldValue(name, masked(field))]),
  )
}

/** Always the caller's own tab: in another one, Allow would press a button that nobody was asked about. */
function showTab(ctx: Caller): void {
  const { app } = ctx
  const browser = browserOf(app)
  const tabId = callerTab(app, ctx) ?? openOwnTab(app, ctx, chooseIdentity(app, ctx))
  // A tab that the person works in stays in front.
  if (!browser.isTakenOver(browser.state().active)) browser.switchTo(tabId)
  // Other agents leave the panel alone while the person reads.
  browser.touch()
  app.events.emit('browser.show', {})
}

/** The step has happened, whether or not the queue can take note of it. */
function noteStatus(ctx: Caller, args: ToolArgs, status: SignupStatus, note: unknown): void {
  try {
    const item = !isPrivate(ctx) && findItem(ctx, args)
    if (item) ctx.app.signups!.setStatus(item.id, status, note)
  } catch (error) {
    console.error('The status of a sign-up could not be saved:', error)
  }
}

const submitted = ({ what }: ToolArgs) => asText(what) || 'the form'

function fieldLines(fields: unknown): string {
  if (typeof fields !== 'object' || !fields) return asText(fields)
  return lines(...Object.entries(fields).map(([name, value]) => `${name}: ${asText(value)}`))
}

/** What the person is asked to allow, made of the masked arguments. */
const submitSummary = (args: ToolArgs) =>
  lines(
    args.site && `Site: ${asText(args.site)}`,
    args.identity && `Sign in as: ${asText(args.identity)}`,
    `Submit: ${submitted(args)}`,
    args.ref != null && `Button: [${asText(args.ref)}]`,
    'Fields:',
    fieldLines(args.fields) || '(no fields)',
  )

export const submitForm = browserTool({
  name: 'signup_submit',
  risk: 'submit',
  description:
    'Ask the person to approve submitting a sign-up form. Always asks, even when other actions run without asking. Call this before ANY action that submits, sends, registers or creates the account, instead of clicking the submit button yourself. The page is pictured first, and the button is clicked only after the person says Allow; if they say Deny, do not submit — stop and report.',
  parameters: fields(['ref', 'what'], {
    ref: whole('Element number of the submit button from the latest browser_snapshot'),
    what: text('What will be submitted, in plain words'),
    fields: {
      type: 'object',
      description: 'Fields that will be submitted; passwords are shown as "(from vault)"',
    },
    ...textParameters('signup_id', 'id', 'site', 'identity'),
  }),
  label: ({ what }) => `Submit sign-up: ${asText(what)}`,
  summary: submitSummary,
  redactArgs: (args) => (args.fields ? { ...args, fields: masked(args.fields) } : args),
  traceLabel: (args) => `Submit [${refOf(args)}]`,
  timeoutMs: STEP_TIME,
  beforeApproval: async (_args, ctx) => showTab(ctx),
  async run(args, step) {
    const ref = refOf(args)
    const { tabId, signal, seenAt } = step
    const picture = await step.browser.screenshot(tabId).catch(() => null)
    const { url, isSeen } = await step.browser.submit(ref, { tabId, signal, seenAt })
    if (!isSeen) return after(step, `[${ref}] was clicked. ${UNSEEN}`)
    noteStatus(step.ctx, args, 'form submitted', args.what || 'Form submitted')
    const done = `Submitted: ${submitted(args)} (button [${ref}])${url && ` Now at ${url}`}.`
    const pictured = picture && `Screenshot of ${picture.url || 'the page'} taken before submitting.`
    return after(step, pictured ? `${done} ${pictured}` : done)
  },
})

function handOverSummary({ what, steps }: ToolArgs): string {
  const spoken = splitAt('\n', steps).map((step) => `- say: ${clean(step).replace(/^say:\s*/i, '')}`)
  return lines(
    `Your turn: ${asText(what) || 'a step only you can do'}`,
    spoken.length > 0 && 'Steps:',
    ...spoken,
  )
}

/** While the person holds another tab, the panel stays with that one. */
function otherTab({ app, ...ctx }: Caller): string {
  const { active, tabs } = app.bridge.browser?.state() ?? {}
  const tab = tabs?.find(({ id }) => id === callerTab(app, ctx))
  return tab && tab.id !== active ? `You find it in the tab “${tab.title || tab.url}”.` : ''
}

export const handOver: Tool = {
  name: 'signup_needs_you',
  risk: 'handoff',
  description:
    'Hand a sign-up step to the person: a CAPTCHA, phone or email code, ID check, or terms only a person may do. Always asks. Shows "Your turn: <what>" with short spoken Voice Access steps, brings the Browser panel to the agent tab, and waits for Done (allow) or Skip (deny). Never solve or get around a CAPTCHA or bot check yourself.',
  parameters: fields(['what'], {
    what: text('What the person must do, in plain words'),
    steps: {
      ...TEXT_LIST,
      description: 'Short spoken Voice Access steps, e.g. ["click Verify", "say the code out loud"]',
    },
    ...textParameters('signup_id', 'id'),
  }),
  label: ({ what }) => `Your turn: ${asText(what)}`,
  summary: (args, ctx) => lines(handOverSummary(args), ctx && otherTab(ctx)),
  timeoutMs: STEP_TIME,
  async beforeApproval(args, ctx) {
    noteStatus(ctx, args, 'waiting for you', args.what)
    showTab(ctx)
  },
  async run(args, ctx) {
    showTab(ctx)
    noteStatus(ctx, args, 'working', args.what)
    return lines(handOverSummary(args), 'The person says this step is done. Take a new snapshot and go on.')
  },
}

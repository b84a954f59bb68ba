import { BLANK_PAGE, hostOfUrl, type TabIdentity } from '../../../common/browser.ts'
import { factsLine, lines, paragraphs, truncate } from '../../../common/text.ts'
import { TIMED_OUT } from '../../../common/time.ts'
import type { Caller, FailedCall, Tool, ToolArgs, ToolContext, ToolResult } from '../../../common/tools.ts'
import type { Browser, PageSnapshot } from '../../browser/browser.ts'
import { browserOf, callerTab, chooseIdentity, labelOf, openOwnTab, seenAt } from '../../browser/callers.ts'
import { inTime } from '../../loop/in-time.ts'

/** Of the page's text, in the reply to an action. */
const TEXT_AFTER_ACTION = 2500
/**
 * What the elements get of the room that a model has for a result, also where the text could fill it, and what stands before
 * them. A result that is longer loses its middle, and with that the buttons at the end of a form.
 */
const ELEMENTS_SHARE = 0.6
const HEAD = 1000

const TITLE_ON_CARD = 80

const IN_CONTROL =
  'The user is in control of the page, so this was not done. They hand it back when they are ready: wait for that with browser_wait.'

/** Calls that go on with the page as it is, and show it afterwards, also when they fail. */
const GOES_ON = /^browser_(click|type|select|press|fill_secret|upload_file|snapshot|wait)$/

/** What a tool works with: the caller's tab, which the person does not hold. */
export interface Step {
  ctx: ToolContext
  browser: Browser
  tabId: string
  signal: AbortSignal
  /** The numbers that the call names are those that its model had seen by then, also when it has opened another page since. */
  seenAt?: number
  identity: TabIdentity
  /** The address of a page that need not be shown again: its model has already said what comes next there. */
  skips?: string
  /** Set for a caller that may not send forms by itself. */
  formRefusal?: string
}

interface Wish {
  identity?: string
  fresh?: boolean
  /** The step's `tabId` is empty where the caller has no tab yet. */
  none?: boolean
}

export interface BrowserTool extends Omit<Tool, 'run'> {
  /** What the replay calls the step. */
  traceLabel(args: ToolArgs): string
  /** The tool changes nothing: it answers by itself while the person holds the tab, and opens none beside theirs. */
  onlyLooks?: true
  /** Which identity the call names, and whether it wants a fresh tab, or can do without one. */
  opens?(args: ToolArgs): Wish
  run(args: ToolArgs, step: Step): Promise<string | ToolResult>
}

/** The field or button that a card asks about, and its page: a number alone tells the person nothing. */
async function withPlace(question: string, { ref }: ToolArgs, ctx?: Caller) {
  const tabId = ctx && callerTab(ctx.app, ctx)
  if (!tabId) return question
  const browser = browserOf(ctx.app)
  const { title, url } = browser.state().tabs.find(({ id }) => id === tabId)!
  const number = Number(String(ref).replace(/\D/g, ''))
  const options = { tabId, seenAt: seenAt(browser, ctx) }
  const name = number && (await browser.nameOf(number, options).catch(() => ''))
  const named = name ? question.replace(`[${ref}]`, (shown) => `${shown} “${name}”`) : question
  const page = `Page: ${factsLine(title.slice(0, TITLE_ON_CARD), hostOfUrl(url)) || 'an empty tab'}`
  // A long text would push it out of sight.
  const [first, ...rest] = named.split('\n')
  return [first, page, ...rest].join('\n')
}

/** Gives a tool its tab before it runs, and its entry in the replay afterwards. */
export function browserTool(tool: BrowserTool): Tool {
  const { traceLabel, onlyLooks, opens, run, ...definition } = tool
  const { summary } = definition

  async function work(args: ToolArgs, ctx: ToolContext): Promise<ToolResult> {
    // Said before the panel may change to the caller's tab.
    const inView = onlyLooks && pageInView(ctx)
    if (inView && !callerTab(ctx.app, ctx)) return { text: `Your browser tab is empty. ${inView}` }
    const step = await begin(ctx, !onlyLooks, opens?.(args))
    const next = ctx.calledNext?.find((name) => name.startsWith('browser_')) ?? ''
    const goesOn = GOES_ON.test(tool.name)
    if (goesOn && GOES_ON.test(next)) step.skips = urlOf(step.browser, step.tabId)
    const reply = await run(args, step).catch(async (error: FailedCall) => {
      // What was to follow in the same page is not done now, and shows nothing.
      step.skips = undefined
      if (goesOn && !step.signal.aborted) error.shows = await pageNow(step, 'The page now:\n')
      throw error
    })
    const result = typeof reply === 'string' ? { text: reply } : reply
    await record(ctx, tool.name, traceLabel(args), result).catch(() => {})
    return { ...result, text: paragraphs(...step.browser.consumeRemarks(step.tabId), result.text, inView) }
  }

  return {
    ...definition,
    ...(summary && {
      summary: async (args, ctx) => withPlace(await summary(args, ctx), args, ctx),
    }),
    run(args, ctx) {
      // A call whose time ran out while the person held its tab must not act after the hand-back.
      const over = new AbortController()
      const signal = AbortSignal.any([ctx.signal, over.signal])
      const isHeld = () => browserOf(ctx.app).isTakenOver(callerTab(ctx.app, ctx))
      return inTime(work(args, { ...ctx, signal }), tool, ctx.signal)
        .catch((error) => {
          throw error.code === TIMED_OUT && isHeld() ? new Error(IN_CONTROL) : error
        })
        .finally(() => over.abort())
    },
  }
}

/** Whoever asks a chat about "this page" means the one that they have before them, which may be in another tab. */
function pageInView(ctx: ToolContext): string | undefined {
  const { active, tabs } = browserOf(ctx.app).state()
  const own = callerTab(ctx.app, ctx)
  const shown = tabs.find(({ id }) => id === active)
  if (!shown || shown.id === own || shown.url === BLANK_PAGE || ctx.agentId) return
  // Chats and agents that work at the same time take turns in the panel.
  if (own && shown.owner) return
  // Written as a call it would pass for one that strangers have put there.
  return `The user has another page before them, in tab ${shown.id}: "${shown.title}" — ${shown.url}. If they mean that one, switch to it with browser_tabs, and read it.`
}

async function begin(ctx: ToolContext, waits: boolean, wish: Wish = {}): Promise<Step> {
  const { app, signal, agentId } = ctx
  const browser = browserOf(app)
  const held = callerTab(app, ctx)
  if (held && waits) await browser.waitForHandBack(held, signal)
  const identity = chooseIdentity(app, ctx, wish.identity)
  const tabId = (!wish.fresh && callerTab(app, ctx)) || (wish.none ? '' : openOwnTab(app, ctx, identity))
  // An agent works unseen unless the person looks.
  browser.begin(agentId ? `Agent: ${labelOf(app, ctx)}` : 'Assistant', tabId, { show: !agentId })
  if (waits && tabId) await browser.waitForHandBack(tabId, signal)
  const formRefusal = app.signups?.formRefusal(agentId)
  return { ctx, browser, tabId, signal, identity, formRefusal, seenAt: seenAt(browser, ctx) }
}

async function record(ctx: ToolContext, tool: string, label: string, { images }: ToolResult): Promise<void> {
  const { app, chatId } = ctx
  const browser = browserOf(app)
  const tabId = callerTab(app, ctx)
  if (!tabId) return
  const isPrivate = app.store.leavesNoTrace(chatId)
  const needsPicture = !isPrivate && tool !== 'browser_screenshot'
  const picture = needsPicture
    ? await browser.screenshot(tabId, { atOnce: true }).catch(() => null)
    : images?.[0]
  const tab = browser.state().tabs.find(({ id }) => id === tabId)
  if (!tab) return
  const image = picture ? Buffer.from(picture.data, 'base64') : undefined
  const entry = await app.browserTrace!.record(tabId, {
    tool,
    label,
    url: tab.url,
    title: tab.title,
    image,
    isPrivate,
  })
  app.events.emit('browser.trace', { tabId, entry })
}

/** How a model reads a page. */
export function snapshotText(page: PageSnapshot, limit: number, { resultRoom }: ToolContext): string {
  const room = resultRoom ?? Number.POSITIVE_INFINITY
  const leftByText = room - HEAD - Math.min(page.text.length, limit)
  const elements = nearestToView(page.elements, Math.max(room * ELEMENTS_SHARE, leftByText))
  return [
    `Page: ${page.title || '(untitled)'}`,
    `Signed in as: ${page.identity}`,
    `URL: ${page.url}`,
    `Scroll: ${page.scroll}px of ${page.height}px (viewport ${page.viewport}px)`,
    '',
    'Interactive elements (use the [number] as ref):',
    elements || '(none found)',
    '',
    'Visible text:',
    truncate(page.text, Math.min(limit, room - elements.length - HEAD)),
  ].join('\n')
}

/** Where there is no room for a whole list, what stands furthest from the view is left out. */
function nearestToView(elements: string, room: number): string {
  if (elements.length <= room) return elements
  const all = elements.split('\n')
  const stepsFromView = (list: string[]) => {
    let steps = list.length
    return list.map((line) => {
      steps = / \((scroll to see|out of sight)\)$/.test(line) ? steps + 1 : 0
      return steps
    })
  }
  const [above, below] = [stepsFromView(all), stepsFromView(all.toReversed()).reverse()]
  const steps = all.map((_, index) => Math.min(above[index], below[index]))
  const nearest = [...all.keys()].sort((one, other) => steps[one] - steps[other])
  let length = 0
  const fitting = nearest.findIndex((index) => (length += all[index].length + 1) > room)
  const listed = new Set(nearest.slice(0, fitting))
  const rest = `(${all.length - fitting} more stand further away: scroll to them.)`
  return lines(...all.filter((_, index) => listed.has(index)), rest)
}

const POPUP_OPENED =
  'The page has opened a window. It is your tab now; once it closes, you are back on the page before.'
const POPUP_CLOSED = 'The window has closed; you are back on the page that opened it.'

const urlOf = (browser: Browser, tabId: string) => browser.state().tabs.find(({ id }) => id === tabId)?.url

/** What was done, and the page as it is afterwards. */
export const after = async (step: Step, sentence: string): Promise<string> =>
  lines(sentence, await pageNow(step))

/** Empty where the page need not be shown. */
async function pageNow(step: Step, heading = ''): Promise<string> {
  const { browser, tabId, skips, ctx } = step
  const now = callerTab(ctx.app, ctx) ?? tabId
  if (skips && now === tabId && urlOf(browser, now) === skips) return ''
  const move = now !== tabId && (browser.tabs.has(tabId) ? POPUP_OPENED : POPUP_CLOSED)
  const page = await browser.snapshot(now).catch(() => null)
  // A window that was opened for a file alone has closed meanwhile.
  if (!page && now !== tabId && !browser.tabs.has(now)) return pageNow(step, heading)
  return lines(move, page && `\n${heading}${snapshotText(page, TEXT_AFTER_ACTION, ctx)}`)
}

import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { codeBlock } from '../../common/markdown.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import { recordOf } from '../../common/records.ts'
import { DEFAULT_SITE_PAGES, DEFAULT_SITE_TEMPLATE, INDEX_FILE, type SiteFile } from '../../common/sites.ts'
import { asText } from '../../common/text.ts'
import { callLadder, type LadderRun, modelLadder } from '../models/ladder.ts'
import { handlersIn, validateSiteFiles, withHead } from './validate.ts'
import { placeOf, withOwnFiles, writtenFiles } from './written-files.ts'

const MAX_TOKENS = 16_000
/** Characters of the present site that the model gets to read. */
const MAX_SHOWN = 100_000

const SYSTEM =
  'You build complete static landing pages. Reply with ONLY one JSON object: {"files":[{"path":"index.html","content":"..."},{"path":"styles.css","content":"..."},{"path":"app.js","content":"..."}], "title":"...","notes":"..."}. No markdown fences. Use only relative local files, no external scripts, no external images (use inline SVG/CSS art). Every page must be responsive.'
const PREVIOUS = 'Previous version files (for reference, keep the same structure and improve): '
const KEEP = 'Keep every text that the change request does not touch exactly as it stands above.'
const RULES =
  'index.html must contain a viewport meta tag and a <title>. styles.css and app.js must be real, used files (not empty). Keep each file under 500KB. All script code stands in app.js, since none inside index.html runs in the preview, and attributes such as onclick are taken out: listen for events in app.js.'
const ONE_PAGE =
  'index.html is the only page: each page named above is a section of it, and the menu links to it by its id. Any further file lies under assets/.'

const LAST_TIME = 'An earlier answer could not be used:'

/** For the person, who knows no files and has not seen the answer. */
const NO_SITE =
  'the model did not write a complete page. Try again, or choose a larger model under Settings, Models.'

const MOST_HANDLERS = 30
const REVIVE =
  'These attributes were taken out of index.html. Make what they did work again by listening for the events in app.js, and answer with the changed files only:'

interface SiteBrief {
  name: string
  goal: string
  template?: string
  color?: string
  pages?: string[]
  instruction?: string
  /** The files to change, the core files first. */
  previous?: SiteFile[]
  owner?: string | null
}

/** The valid files of a whole site, from the first model that writes such. */
export async function generate(app: App, brief: SiteBrief, signal?: AbortSignal): Promise<SiteFile[]> {
  const ladder = await modelLadder(app)
  const { owner } = brief
  const built = await write(app, { ladder, owner, signal }, brief).catch((error) => {
    const reason = error instanceof UnusableAnswer ? NO_SITE : errorText(error)
    throw new Error(`Could not build the site: ${reason}`, { cause: error })
  })
  const { files, handlers, rung } = built
  if (!handlers.length || !rung) return files
  // Inline handlers are taken out of a site: left so, its menu and its buttons would do nothing.
  const instruction = `${REVIVE} ${handlers.slice(0, MOST_HANDLERS).join(' ')}`
  const revived = write(app, { ladder: [rung], owner, signal }, { ...brief, instruction, previous: files })
  const best = await revived.catch(() => built)
  signal?.throwIfAborted()
  return best.files
}

function write(app: App, run: LadderRun, brief: SiteBrief) {
  const question = { role: 'user', content: requestOf(brief) } as const satisfies ModelMessage
  return callLadder(app, run, {
    prompt: [{ role: 'system', content: SYSTEM }, question],
    kind: 'site-build',
    maxTokens: MAX_TOKENS,
    reasoningEffort: 'medium',
    read(reply, rung) {
      try {
        return { ...filesIn(reply, brief), rung }
      } catch (error) {
        // The next try would end like this one.
        Object.assign(question, { content: `${requestOf(brief)}\n${LAST_TIME} ${errorText(error)}.` })
        throw error
      }
    },
  })
}

function requestOf({ name, goal, template, color, pages, instruction, previous }: SiteBrief): string {
  return [
    `Business / site name: ${name}`,
    `Goal in one sentence: ${goal}`,
    `Template: ${template || DEFAULT_SITE_TEMPLATE}`,
    color && `Brand colour: ${color}`,
    `Pages / sections: ${(pages?.length ? pages : DEFAULT_SITE_PAGES).join(', ')}`,
    instruction ? `Change request: ${instruction}` : 'Build the first version.',
    previous?.length && ['', PREVIOUS, ...describe(previous), KEEP].join('\n'),
    RULES,
    ONE_PAGE,
  ]
    .filter(Boolean)
    .join('\n')
}

function describe(files: SiteFile[]): string[] {
  let room = MAX_SHOWN
  return files.map(({ path, content }) => {
    if (content.length > room) return `${path} (${content.length} chars)`
    room -= content.length
    return `${path}\n${codeBlock(content)}`
  })
}

class UnusableAnswer extends Error {}

/** A model may answer with the files alone that it changes. Beside them the handlers that its page has lost. */
function filesIn(reply: string, { name, previous = [] }: SiteBrief) {
  const written = writtenFiles(reply)
  if (!written) throw new UnusableAnswer('it was not the JSON object with "files"')
  const given = written.map((file) => {
    const { path, content } = recordOf(file)
    if (typeof content !== 'string') throw new UnusableAnswer('each file needs a path and text content')
    return { path: placeOf(asText(path)), content }
  })
  const kept = previous.filter(({ path }) => !given.some((file) => file.path === path))
  const files = withOwnFiles([...given, ...kept])
  const page = files.find(({ path }) => path === INDEX_FILE)
  if (page) page.content = withHead(page.content, name)
  const validation = validateSiteFiles(files)
  if (!validation.ok) throw new UnusableAnswer(validation.error)
  return { files: validation.files, handlers: handlersIn(page?.content ?? '') }
}

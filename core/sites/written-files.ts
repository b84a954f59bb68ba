/** The files of a site in a model's reply: some models write the page itself in place of the JSON that was asked for. */
import { extname } from 'node:path'
import { codeApart, codeIn } from '../../common/markdown.ts'
import { isRecord } from '../../common/records.ts'
import { INDEX_FILE, type SiteFile } from '../../common/sites.ts'
import { paragraphs } from '../../common/text.ts'
import { jsonOf } from '../models/read-reply.ts'
import { attributeOf, replaceSpans, startTags, type Tag } from '../system/html-tags.ts'
import { isAllowedPath, normalPath, SCRIPT_FILE, STYLE_FILE } from './validate.ts'

const LANGUAGES = new Map([
  ['html', INDEX_FILE],
  ['css', STYLE_FILE],
  ['js', SCRIPT_FILE],
  ['javascript', SCRIPT_FILE],
])
const FILE_NAME = /[\w./-]+\.\w+/g
/** An address outside of the site. */
const ELSEWHERE = /^(\w+:|\/\/)/
const ENDS = /\n *(?:`{3,}|~{3,})\s*$/
const PAGE = /(?:<!doctype|<html).*<\/html>/is

/** Where a file belongs: many models call the style and the script by other names, such as css/style.css. */
export function placeOf(given: string): string {
  const path = normalPath(given)
  const own = /\.(css|js)$/.exec(path)
  return own && !isAllowedPath(path) ? LANGUAGES.get(own[1])! : path
}

/** Nothing where the reply holds no file. What broke off is none. */
export function writtenFiles(reply: string): unknown[] | undefined {
  const answer = jsonOf(reply)
  if (isRecord(answer) && Array.isArray(answer.files)) return answer.files
  const pieces = codeApart(reply)
  const files = pieces.flatMap((block, i) => {
    if (i % 2 === 0 || !ENDS.test(block)) return []
    const about = block.trimStart().split('\n', 1)[0].replace(/^\W+/, '')
    const above = pieces[i - 1].trimEnd().split('\n').at(-1)!
    // The words above a page may name its style, or a "Vue.js" that it does not need.
    const own = LANGUAGES.get(/^\w*/.exec(about)![0])
    const isMeant = (path: string) => isAllowedPath(path) && (!own || extname(path) === extname(own))
    const path = `${about} ${above}`.match(FILE_NAME)?.map(placeOf).find(isMeant) ?? own
    return path ? { path, content: codeIn(block.trimStart()) ?? '' } : []
  })
  const page = files.length ? undefined : reply.match(PAGE)?.[0]
  if (page) files.push({ path: INDEX_FILE, content: page })
  return files.length ? files : undefined
}

/** Whether the tag asks for a file of the site that none of its files can be. */
function isStray(tag: Tag, name: string): boolean {
  const address = attributeOf(tag, name)
  return !!address && !ELSEWHERE.test(address) && !isAllowedPath(normalPath(address))
}

const isStyle = (tag: Tag) =>
  tag.name === 'style' ||
  (tag.name === 'link' && attributeOf(tag, 'rel') === 'stylesheet' && isStray(tag, 'href'))
/** Data beside the page, such as its description for search engines, is no code. */
const isScript = (tag: Tag) =>
  tag.name === 'script' &&
  (attributeOf(tag, 'src') === undefined || isStray(tag, 'src')) &&
  !attributeOf(tag, 'type')?.endsWith('json')

const refersTo = (page: string, path: string) =>
  [...startTags(page)].some((tag) =>
    ['src', 'href'].some((name) => normalPath(attributeOf(tag, name) ?? '') === path),
  )

/**
 * What the page says between these tags goes into a file of its own, since no script inside a page runs. Those that ask
 * for it by another name give way to its link.
 */
function movedOut(page: string, path: string, isOwn: (tag: Tag) => boolean, link: string) {
  const tags = [...startTags(page)].filter(isOwn)
  const texts = tags.map(({ start, end }) =>
    page
      .slice(start, end)
      .replace(/^<[^>]*>|<\/\w+\s*>$/g, '')
      .trim(),
  )
  const missing = refersTo(page, path) ? '' : link
  const changes = tags.map((tag, i) => ({ ...tag, text: i === tags.length - 1 ? missing : '' }))
  return { page: replaceSpans(page, changes), code: paragraphs(...texts) }
}

/** The files with the page's own style and script in theirs, which a page that needs none may lack. */
export function withOwnFiles(files: SiteFile[]): SiteFile[] {
  const index = files.find(({ path }) => path === INDEX_FILE)
  if (!index) return files
  const style = movedOut(index.content, STYLE_FILE, isStyle, `<link rel="stylesheet" href="${STYLE_FILE}">`)
  const script = movedOut(style.page, SCRIPT_FILE, isScript, `<script src="${SCRIPT_FILE}"></script>`)
  const complete = files.map((file) => ({ ...file, ...(file === index && { content: script.page }) }))
  for (const [path, code] of [
    [STYLE_FILE, style.code],
    [SCRIPT_FILE, script.code],
  ]) {
    const file = complete.find((file) => file.path === path)
    if (file) file.content = paragraphs(file.content, code)
    else if (code || !refersTo(script.page, path)) complete.push({ path, content: code })
  }
  return complete
}

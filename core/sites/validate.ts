/** What a set of site files may hold. Every set passes here before it is stored. */
import { escapeHtml } from '../../common/html.ts'
import { hasShape, is } from '../../common/shape.ts'
import { INDEX_FILE, type SiteFile } from '../../common/sites.ts'
import { type Attribute, attributeOf, replaceSpans, startTags, type Tag } from '../system/html-tags.ts'

export const MAX_FILE_BYTES = 500 * 1024
const MAX_TOTAL_BYTES = 2 * 1024 * 1024

export const STYLE_FILE = 'styles.css'
export const SCRIPT_FILE = 'app.js'
export const CORE_FILES = [INDEX_FILE, STYLE_FILE, SCRIPT_FILE]
export const ASSETS = 'assets/'

const FILE = is.record({ path: is.required(is.text), content: is.required(is.text) })
const OWN_SCRIPTS = [SCRIPT_FILE, ASSETS, 'data:']
const HANDLER = /^on\w+$/
const TITLE = /<title>[^<]{2,}<\/title>/i
/** Pieces of a path that lead elsewhere, or name no file. */
const NO_NAME = /^\.{0,2}$|[:\0]/

type Validation = { ok: true; files: SiteFile[] } | { ok: false; error: string }

const withSlashes = (path: string) => path.replaceAll('\\', '/')

export const normalPath = (path: string) => withSlashes(path).replace(/^\.\//, '')

export function isAllowedPath(given: string): boolean {
  const path = withSlashes(given)
  if (path.split('/').some((name) => NO_NAME.test(name))) return false
  return CORE_FILES.includes(path) || path.startsWith(ASSETS)
}

/** The files with their paths made alike and their page cleaned, or the first thing that is wrong. */
export function validateSiteFiles(given: unknown): Validation {
  if (!Array.isArray(given) || !given.length) return refusal('files must be a non-empty list')
  const files = new Map<string, SiteFile>()
  let total = 0
  for (const file of given) {
    if (!hasShape(FILE, file)) return refusal('each file needs a path and text content')
    const path = normalPath(file.path)
    if (!isAllowedPath(path)) return refusal(`file path not allowed: ${file.path}`)
    if (files.has(path)) return refusal(`duplicate file: ${path}`)
    const size = Buffer.byteLength(file.content)
    if (size > MAX_FILE_BYTES) return refusal(`file over 500KB: ${path}`)
    total += size
    if (total > MAX_TOTAL_BYTES) return refusal('files total over 2MB')

    const { content, error } =
      path === INDEX_FILE ? cleanPage(file.content) : { content: file.content, error: '' }
    if (error) return refusal(error)
    files.set(path, { path, content })
  }
  const missing = CORE_FILES.find((path) => !files.has(path))
  return missing ? refusal(`missing required file: ${missing}`) : { ok: true, files: [...files.values()] }
}

const refusal = (error: string): Validation => ({ ok: false, error })

/** The files of a valid site. Any other fails with its refusal. */
export function validFiles(given: unknown, beforeMessage = ''): SiteFile[] {
  const validation = validateSiteFiles(given)
  if (!validation.ok) throw new Error(beforeMessage + validation.error)
  return validation.files
}

function isExternalScript(tag: Tag): boolean {
  const source = tag.name === 'script' && attributeOf(tag, 'src')
  return !!source && !OWN_SCRIPTS.some((own) => normalPath(source).startsWith(own))
}

const isViewport = (tag: Tag) => tag.name === 'meta' && attributeOf(tag, 'name')?.toLowerCase() === 'viewport'

/** Where the head of a page begins, whatever of it a model has written. */
const BEFORE_HEAD = /^\s*(?:<!doctype[^>]*>)?\s*(?:<html\b[^>]*>)?\s*(?:<head\b[^>]*>)?/i

/** The page with what each page needs in its head, where a model has left that out. */
export function withHead(html: string, name: string): string {
  const viewport = '<meta name="viewport" content="width=device-width, initial-scale=1">'
  const missing = [
    startTags(html).some(isViewport) ? '' : viewport,
    TITLE.test(html) ? '' : `<title>${escapeHtml(name)}</title>`,
  ]
  return html.replace(BEFORE_HEAD, (start) => start + missing.join(''))
}

const isHandler = ({ name, value }: Attribute) => value !== undefined && HANDLER.test(name)

/** Each `onclick` and its like, as written. */
export const handlersIn = (html: string): string[] =>
  Array.from(startTags(html), ({ attributes }) => attributes.filter(isHandler))
    .flat()
    .map(({ name, value }) => `${name}="${value}"`)

/** The page without `onclick` and its like, and what is wrong with it. It may be long, so it is read once. */
export function cleanPage(html: string): { content: string; error?: string } {
  const removals = []
  let hasViewport = false
  for (const tag of startTags(html)) {
    if (isExternalScript(tag)) return { content: html, error: 'external <script src> is not allowed' }
    hasViewport ||= isViewport(tag)
    for (const { start, end } of tag.attributes.filter(isHandler)) {
      // What stood on both sides of it must not grow together.
      removals.push({ start, end, text: /[^\s>]/.test(html.charAt(end)) ? ' ' : '' })
    }
  }
  const content = replaceSpans(html, removals)
  if (!hasViewport) return { content, error: 'index.html needs a viewport meta tag' }
  return TITLE.test(content) ? { content } : { content, error: 'index.html needs a <title>' }
}

/** What a set of site files may hold. Every set passes here before it is stored. */
import { hasShape, is } from '../../common/shape.ts'
import { INDEX_FILE, type SiteFile } from '../../common/sites.ts'
import { attributeOf, replaceSpans, startTags } from '../system/html-tags.ts'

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
/** These lead elsewhere, or name no file. */
const NO_NAME = /^\.{0,2}$|[:\0]/

export type Validation = { ok: true; files: SiteFile[] } | { ok: false; error: string }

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

    const isPage = path === INDEX_FILE
    if (isPage && hasExternalScript(file.content)) return refusal('external <script src> is not allowed')
    const content = isPage ? sanitizeHtml(file.content) : file.content
    if (isPage && !hasViewport(content)) return refusal('index.html needs a viewport meta tag')
    if (isPage && !TITLE.test(content)) return refusal('index.html needs a <title>')
    files.set(path, { path, content })
  }
  const missing = CORE_FILES.find((path) => !files.has(path))
  return missing ? refusal(`missing required file: ${missing}`) : { ok: true, files: [...files.values()] }
}

const refusal = (error: string): Validation => ({ ok: false, error })

/** The same for whoever fails with a refusal. */
export function validFiles(given: unknown, beforeMessage = ''): SiteFile[] {
  const validation = validateSiteFiles(given)
  if (!validation.ok) throw new Error(beforeMessage + validation.error)
  return validation.files
}

function hasExternalScript(html: string): boolean {
  return startTags(html).some((tag) => {
    const source = tag.name === 'script' && attributeOf(tag, 'src')
    return source && !OWN_SCRIPTS.some((own) => source.startsWith(own))
  })
}

const hasViewport = (html: string) =>
  startTags(html).some((tag) => tag.name === 'meta' && attributeOf(tag, 'name')?.toLowerCase() === 'viewport')

/** Without `onclick` and its like. */
export function sanitizeHtml(html: string): string {
  const removals = startTags(html)
    .flatMap(({ attributes }) => attributes)
    .filter(({ name, value }) => HANDLER.test(name) && value !== undefined)
    // What stood on both sides of it must not grow together.
    .map(({ start, end }) => ({ start, end, text: /[^\s>]/.test(html.charAt(end)) ? ' ' : '' }))
  return replaceSpans(html, [...removals])
}

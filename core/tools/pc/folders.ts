import { asText } from '../../../common/text.ts'
import type { Tool } from '../../../common/tools.ts'
import { config } from '../../config.ts'
import { downloadsFolder } from '../../export/downloads.ts'
import { isWithin } from '../../file-index/names.ts'
import { isFolder } from '../../pc/existing-file.ts'
import { openableFile } from '../../pc/openable-file.ts'
import { APPDATA_NAME, resolvePath } from '../../pc/paths.ts'
import type { Search } from '../../pc/reader/search.ts'
import { FILE_SEARCH, FOLDER_LISTING } from '../../pc/reader-tasks.ts'
import { closedFolder } from '../../store/closed-file.ts'
import { readInWorker, TookTooLong } from '../../system/reader.ts'
import { fields, text, textArgument, wholeArgument } from '../arguments.ts'
import { searchInFile, searchInMessage } from './search-in-file.ts'

const DEFAULT_RESULTS = 100
/** Else a model would tell that no contract speaks of it. */
const ONLY_TEXT =
  ' Only text files were searched: to look into a PDF or an Office file, give its path as root.'

export const listDirectoryTool: Tool = {
  name: 'list_directory',
  risk: 'read',
  description: 'List a folder on this PC with sizes and dates. depth>1 lists subfolders too.',
  parameters: fields(['path'], { path: { type: 'string' }, depth: { type: 'integer' } }),
  label: ({ path }) => `List ${path ?? ''}`,

  async run(args, { signal }) {
    // Under another name it is lost, and the home folder would be told as the one that was meant.
    if (Object.values(args).some((value) => typeof value === 'string')) textArgument(args, 'path')
    const path = resolvePath(args.path)
    const lines = await readInWorker(
      FOLDER_LISTING,
      { path, depth: wholeArgument(args.depth, 1) },
      { signal },
    )
    return [path, ...lines].join('\n')
  },
}

export const searchFilesTool: Tool = {
  name: 'search_files',
  risk: 'read',
  description: `Find files under a folder by name pattern (glob like *.pdf) and/or by content (regular expression). Skips node_modules, .git and ${APPDATA_NAME}.`,
  parameters: fields(['root'], {
    root: text('Folder to search, or one file, also a PDF'),
    name: text('File name glob, e.g. *.ps1 or report*'),
    content: text('Regex to search inside text files'),
    max_results: { type: 'integer' },
  }),
  label: ({ root, name, content }) => `Search ${root ?? ''} ${name || ''} ${content ? `/${content}/` : ''}`,

  async run(args, ctx) {
    const { app, signal } = ctx
    const root = textArgument(args, 'root')
    // Case never counts, so whoever says so as in other languages means nothing more.
    const content = asText(args.content).replace(/^\(\?i\)/, '')
    const said = await searchInMessage(root, content, ctx)
    if (said) return said
    const path = await openableFile(app, root)
    if (!(await isFolder(path))) return searchInFile(root, content, ctx)
    const name = fileName(asText(args.name))
    const searchFor = (name: string) =>
      search(
        {
          root: path,
          name,
          content,
          max: wholeArgument(args.max_results || null, DEFAULT_RESULTS, 1),
          dataDir: closedFolder(app),
        },
        signal,
      )
    const exact = await searchFor(name)
    const part = exact.found.length || exact.late ? '' : partOfName(name)
    const { found, scanned, late } = part ? await searchFor(part) : exact
    const looked = `${scanned} files scanned${late ? ` (stopped after ${config.searchTime / 1000} s)` : ''}`
    if (!found.length) return `No matches (${looked}).${content && ONLY_TEXT}`
    const text = [`${found.length} match(es)${part && ` for ${part}`}, ${looked}:`, ...found].join('\n')
    // Among the person's own files, too.
    const isStrangers = !!content && found.some((file) => isWithin(file.split('\n')[0], downloadsFolder(app)))
    return isStrangers ? { text, meta: { isStrangers } } : text
  },
}

/** Models write the paths of other searches, too. Every subfolder is searched in any case. */
function fileName(pattern: string): string {
  const name = pattern.replace(/^(\*\*[\\/])+/, '')
  if (!name.includes('/')) return name
  throw new Error('name is for the name of a file, without its folders: give the folder as root.')
}

/** "Where is my rental contract?" makes a small model look for a file that is called just so. */
const partOfName = (name: string) =>
  name.trim() && !/[*?]/.test(name) ? `*${name.trim().replaceAll(/\s+/g, '*')}*` : ''

/** Searches until the time is up; what was found by then counts. */
async function search(wanted: Omit<Search, 'scanned'>, signal: AbortSignal) {
  const found: string[] = []
  const scanned = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT))
  const onReport = (file: unknown) => found.push(file as string)
  const late = await readInWorker(
    FILE_SEARCH,
    { ...wanted, scanned },
    { timeoutMs: config.searchTime, signal, onReport },
  ).then(
    () => false,
    (error) => {
      if (error instanceof TookTooLong) return true
      throw error
    },
  )
  return { found, scanned: scanned[0], late }
}

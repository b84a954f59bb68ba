import { homedir } from 'node:os'
import { isAbsolute, resolve } from 'node:path'
import { ENTRY_KINDS, type FileIndexHit } from '../../../common/file-index.ts'
import { asText } from '../../../common/text.ts'
import { MINUTE, unlessStopped } from '../../../common/time.ts'
import type { Tool } from '../../../common/tools.ts'
import { folded } from '../../../common/words.ts'
import type { FileIndex } from '../../file-index/file-index.ts'
import { wordMatcher } from '../../file-index/fuzzy-score.ts'
import { walkLive } from '../../file-index/live-walk.ts'
import { isFolder } from '../../pc/existing-file.ts'
import { expandHome } from '../../pc/paths.ts'
import { inPersonalFolder } from '../../system/personal-folders.ts'
import { fields, text, textArgument, whole, wholeArgument } from '../arguments.ts'

const MAX_RESULTS = 50
const JUST_NOW = 2000
const LIVE = '(live walk; the index is building)'

export const findFilesTool: Tool = {
  name: 'find_files',
  risk: 'read',
  description:
    'Find files on this PC by name using the local instant index (fuzzy matching, no disk walk). Returns the top ranked paths. Falls back to a live walk only when the index is missing or stale.',
  parameters: fields(['query'], {
    query: text('File name to find, e.g. "invoice 2024" or a fuzzy typo like "invocie2024"'),
    kind: { type: 'string', enum: ['all', ...ENTRY_KINDS], description: 'Type filter (default all)' },
    root: text('Only return paths containing this folder text'),
    limit: whole('How many results (default 50, max 50)'),
  }),
  label: ({ query }) => `Find files: ${asText(query)}`,

  async run(args, { app, signal }) {
    const index = app.fileIndex!
    // Some models write a pattern: no name holds the star itself.
    const query = asText(args.query).replaceAll('*', ' ').trim()
    const kind = ENTRY_KINDS.find((one) => one === asText(args.kind).toLowerCase())
    const root = folderMeant(asText(args.root).trim())
    const limit = wholeArgument(args.limit || null, MAX_RESULTS, 1, MAX_RESULTS)
    // Under another name it is lost, and whatever lies there would be told as found.
    if (!kind && !root) textArgument(args, 'query')
    if (await unlessStopped(index.renew(), signal)) {
      const find = () => index.search(query, { kind, root, limit })
      let hits = await find()
      const isNamedSo = wordMatcher(folded(query))
      // The file may have been saved a moment ago, beside others that are named much like it.
      const age = !hits.length ? JUST_NOW : !hits.some(({ lower }) => isNamedSo(lower)) && MINUTE
      if (age && (await unlessStopped(index.renew(age), signal))) hits = await find()
      if (hits.length) return hits.map(hitLine).join('\n')
      // Photos of a wedding are called IMG_2034: only their folder has the word.
      const others = kind ? await index.search(query, { root, limit }) : []
      if (!others.length) return `No files match "${query}".`
      return [
        `Nothing of the kind "${kind}" matches "${query}". Other matches:`,
        ...others.map(hitLine),
      ].join('\n')
    }

    const place =
      isAbsolute(root) && (await isFolder(root)) ? { base: resolve(root) } : { base: index.roots[0], root }
    const old = await index.search(query, { kind, root, limit })
    if (old.length) return [await tellAge(index), ...old.map(hitLine)].join('\n')

    const paths = await walkLive({ ...place, query, kind, excludes: index.excludes, signal })
    if (!paths.length) return `No files match "${query}" ${LIVE}.`
    return [`${paths.length} match(es) ${LIVE}:`, ...paths.slice(0, limit)].join('\n')
  },
}

/** A piece of a path; but "Documents" is the person's, which may be called Dokumente, or lie on another drive. */
function folderMeant(text: string): string {
  const path = resolve(homedir(), expandHome(text))
  const place = inPersonalFolder(path)
  return place === path ? expandHome(text) : place
}

/** On a slow disk a new list takes minutes. */
async function tellAge(index: FileIndex): Promise<string> {
  const { savedAt } = await index.status()
  return `(The list of files is from ${new Date(savedAt ?? 0).toLocaleString()}. Later files may be missing.)`
}

const hitLine = ({ path, kind, mtime }: FileIndexHit) =>
  `${path} (${kind}${mtime ? `, modified ${new Date(mtime).toLocaleDateString()}` : ''})`

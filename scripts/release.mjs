// `npm run release [-- folder]`: packs the last commit, and writes the description by which installed copies
// find it. The folder is an update feed as it stands: see docs/operating.md.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { installPackages } from './packages.mjs'
import { fail, ROOT, say } from './run.mjs'
import { buildInterface } from './setup.mjs'
import { isNewer, versionIn } from './versions.mjs'

const git = (/** @type {string[]} */ ...args) =>
  execFileSync('git', args, { cwd: ROOT, maxBuffer: Number.POSITIVE_INFINITY, stdio: 'pipe' })

const feed = process.argv[2] ? resolve(process.env.INIT_CWD ?? '', process.argv[2]) : join(ROOT, 'release')
const description = join(feed, 'latest.json')
const version =
  versionIn(join(ROOT, 'package.json')) ?? fail('The version in package.json must be three numbers: 1.2.0.')

assertCommitted()
const last = versionIn(description)
if (last && !isNewer(version, last))
  fail(`${feed} holds ${last} already, and copies take only a higher version. Raise it: npm version minor`)

await installPackages()
await buildInterface()
const archive = pack()
const file = `brennic-ai-${version}.tar.gz`
const sha256 = createHash('sha256').update(archive).digest('hex')
mkdirSync(feed, { recursive: true })
writeFileSync(join(feed, file), archive)
// Last, and at one stroke: the folder may be served while this runs.
writeFileSync(`${description}.tmp`, `${JSON.stringify({ version, file, sha256 }, null, 2)}\n`)
renameSync(`${description}.tmp`, description)
say(`Brennic AI ${version} is in ${feed}: ${file} and latest.json.`)

function assertCommitted() {
  let changes
  try {
    changes = git('status', '--porcelain').toString()
  } catch {
    fail('A release is made from a git checkout, and needs git.')
  }
  if (changes) fail(`A release holds only what is committed. Commit these, or put them away:\n${changes}`)
}

/** Everything that is committed, the interface, and the file that makes a copy a release. */
function pack() {
  const folder = mkdtempSync(join(tmpdir(), 'brennic-release-'))
  try {
    const [mark, built] = [join(folder, 'release.json'), join(folder, '.built')]
    writeFileSync(mark, `${JSON.stringify({ version })}\n`)
    writeFileSync(built, version)
    // A release has the same files on every system: only their owner may change them, and scripts keep their
    // line ends.
    const same = ['-c', 'tar.umask=022', '-c', 'core.autocrlf=false']
    const added = [
      '--prefix=brennic-ai/dist/',
      `--add-file=${built}`,
      '--prefix=brennic-ai/',
      `--add-file=${mark}`,
    ]
    return git(...same, 'archive', '--format=tar.gz', ...added, treeWithInterface(folder))
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** git packs only what it knows: it learns of the interface in an index of its own. */
function treeWithInterface(/** @type {string} */ folder) {
  process.env.GIT_INDEX_FILE = join(folder, 'index')
  git('read-tree', 'HEAD')
  git('add', '--force', 'dist', ':!dist/.built')
  return git('write-tree').toString().trim()
}

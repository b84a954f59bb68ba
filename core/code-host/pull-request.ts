import type { App } from '../../common/app.ts'
import type { ChangedFile, PullRequestDetail, PullRequestRef } from '../../common/code-host.ts'
import { errorText } from '../../common/errors.ts'
import { getChecks, getPullRequest, listFiles } from './github-rest.ts'
import { capFiles } from './review/cap-files.ts'
import { diffText, parsePatch } from './review/diff.ts'

/** For the panel: a pull request whose files are not to be had is shown without them. */
export async function getPullRequestDetail(app: App, ref: PullRequestRef): Promise<PullRequestDetail> {
  const { pr, fileCount } = await getPullRequest(app, ref)
  const checks = getChecks(app, ref, pr.head_sha)
  const changes = await listFiles(app, ref).then(
    (files) => changesOf(files, fileCount),
    (error) => ({ ...changesOf([], 0), gaps: [`The changed files could not be read: ${errorText(error)}`] }),
  )
  return { pr, ...changes, checks: await checks }
}

/** For a review: a pull request without its files would look clean, so that is a failure. */
export async function getDetailWithFiles(app: App, ref: PullRequestRef): Promise<PullRequestDetail> {
  const { pr, fileCount } = await getPullRequest(app, ref)
  const [files, checks] = await Promise.all([listFiles(app, ref), getChecks(app, ref, pr.head_sha)])
  return { pr, ...changesOf(files, fileCount), checks }
}

function changesOf(rawFiles: ChangedFile[], fileCount: number) {
  const parsed = rawFiles.map(({ filename, previous_filename = filename, patch = '' }) =>
    parsePatch(filename, previous_filename, patch),
  )
  const { files, skipped } = capFiles(parsed)
  const kept = new Set(files.map(({ filename }) => filename))
  const blank = rawFiles.filter((file) => kept.has(file.filename) && lacksPatch(file))
  const unlisted = fileCount - rawFiles.length
  const gaps: string[] = []
  if (blank.length) {
    const names = blank.map(({ filename }) => filename).join(', ')
    gaps.push(`Not read, since GitHub gives no diff for them: ${names}.`)
  }
  if (unlisted > 0) gaps.push(`Not read: ${unlisted} more file(s) beyond the first ${rawFiles.length}.`)
  return { files, rawFiles, skipped, truncated: skipped.length > 0, gaps, diff: diffText(parsed) }
}

/** A file that was only moved has nothing to read. */
const lacksPatch = ({ patch, status, changes }: ChangedFile) => !patch && !(status === 'renamed' && !changes)

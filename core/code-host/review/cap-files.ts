import type { DiffFile, SkippedFile } from '../../../common/code-host.ts'

const MAX_FILES = 40
const MAX_CHARS = 300_000

/** Paths of what nobody wrote by hand, or somebody else did. */
const GENERATED_PATTERNS = [
  /node_modules\//,
  /(^|\/)(dist|build|vendor|__pycache__)\//,
  /\.min\.(js|css)$/,
  /package-lock\.json$/,
  /\.(lock|snap|map)$/,
]

/** Parts the files that a review reads from those that it skips; both keep their order. */
export function capFiles(all: DiffFile[]): { files: DiffFile[]; skipped: SkippedFile[] } {
  const files: DiffFile[] = []
  const skipped: SkippedFile[] = []
  let totalChars = 0

  function whySkipped({ filename, patch }: DiffFile): string | undefined {
    if (GENERATED_PATTERNS.some((pattern) => pattern.test(filename)))
      return 'generated or vendor file skipped'
    if (files.length >= MAX_FILES) return 'exceeded 40-file cap'
    // The first one stays however large it is, or nothing would be reviewed.
    if (files.length && totalChars + patch.length > MAX_CHARS) return 'exceeded 300k character cap'
  }

  for (const file of all) {
    const reason = whySkipped(file)
    if (reason) {
      skipped.push({ filename: file.filename, reason })
    } else {
      files.push(file)
      totalChars += file.patch.length
    }
  }
  return { files, skipped }
}

import { type CSSProperties, memo } from 'react'
import type { DiffFile, DiffHunk } from '../../../common/code-host.ts'
import { ScrollingText } from '../widgets/ScrollingText.tsx'

const TONES = { '+': 'ok', '-': 'bad', ' ': undefined }

/** Thousands of lines: they are not drawn again while the panel around them changes. */
export const DiffView = memo(({ files }: { files: DiffFile[] }) => {
  if (!files.length) return <p className="text-muted">No diff to show.</p>
  return files.map((file) => <FileDiff key={file.filename} file={file} />)
})

function FileDiff({ file: { filename, oldFilename, additions, deletions, hunks } }: { file: DiffFile }) {
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const digits = String(lines.findLast(({ newLine }) => newLine)?.newLine ?? '').length
  const size = { '--lines': lines.length + hunks.length, '--digits': digits } as CSSProperties
  return (
    <figure className="card code-host-file" dir="ltr" style={size}>
      <figcaption>
        <code>{oldFilename && oldFilename !== filename ? `${oldFilename} → ${filename}` : filename}</code>
        <span>
          <span className="text-good">+{additions}</span> <span className="text-bad">-{deletions}</span>
        </span>
      </figcaption>
      {hunks.length > 0 && (
        <ScrollingText>
          {hunks.map((hunk) => (
            <Hunk key={hunk.header} hunk={hunk} />
          ))}
        </ScrollingText>
      )}
    </figure>
  )
}

function Hunk({ hunk }: { hunk: DiffHunk }) {
  return (
    <>
      <span className="text-muted">{hunk.header}</span>
      {hunk.lines.map(({ type, content, newLine }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a hunk never move
        <span key={at} data-tone={TONES[type]}>
          <i>{newLine}</i>
          {type + content}
        </span>
      ))}
    </>
  )
}

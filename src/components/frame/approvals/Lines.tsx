import type { CSSProperties } from 'react'

/** Characters. On a phone, deeper lines would have no room left to wrap. */
const MAX_INDENT = 12

/** What a question is about. A long line goes on below its own text: no part of it passes for the next row. */
export const Lines = ({ of: text }: { of: string }) => text.split(/(?<=\n)/).map(lineView)

function lineView(line: string, index: number) {
  const [indent] = line.match(/^(?: |- )*/)!
  const style = { '--indent': Math.min(indent.length, MAX_INDENT) } as CSSProperties
  return (
    <span key={index} className="frame-approval-line" dir="auto" style={style}>
      {line}
    </span>
  )
}

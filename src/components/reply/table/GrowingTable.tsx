/**
 * A long table that is still being written. Parsed and laid out whole for every new word, it would take longer with
 * each row. Here only the last batch of rows is parsed again, and only the last stretch of batches laid out again.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { Components } from 'react-markdown'
import { MarkdownBody } from '../MarkdownBody.tsx'
import { PlainTable } from './EditableTable.tsx'

/** Batches in a stretch. */
const STRETCH = 4

const withHead: Components = { table: ({ children }) => children }
const withoutHead: Components = { ...withHead, thead: () => null }

/** Each of `batches` is a table of its own, under the same head. */
export function GrowingTable({ batches }: { batches: string[] }) {
  const further = Array.from({ length: (batches.length - 1) / STRETCH }, (_, index) => (index + 1) * STRETCH)
  const [first, widths] = useColumnWidths(further.length > 0)
  const stretch = (start: number) =>
    batches.slice(start, start + STRETCH).map((text, offset) => {
      const index = start + offset
      const views = index ? withoutHead : withHead
      return <MarkdownBody key={index} text={text} isOpen={index === batches.length - 1} ownViews={views} />
    })

  return (
    <div className="reply-table-block">
      <PlainTable>
        <table ref={first}>{stretch(0)}</table>
        {further.map((start) => (
          <table key={start} className="reply-table-stretch">
            <colgroup>
              {widths.map((width, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
                <col key={column} style={{ width }} />
              ))}
            </colgroup>
            {stretch(start)}
          </table>
        ))}
      </PlainTable>
    </div>
  )
}

/** The first stretch sets the columns for those below it. */
function useColumnWidths(isNeeded: boolean) {
  const table = useRef<HTMLTableElement>(null)
  const [widths, setWidths] = useState<number[]>([])
  useLayoutEffect(() => {
    if (!isNeeded) return
    const titles = [...table.current!.querySelectorAll('th')]
    const measure = () => setWidths(titles.map((title) => title.getBoundingClientRect().width))
    measure()
    const observer = new ResizeObserver(measure)
    for (const title of titles) observer.observe(title)
    return () => observer.disconnect()
  }, [isNeeded])
  return [table, widths] as const
}

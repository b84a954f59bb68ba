import type { ComponentProps, CSSProperties } from 'react'
import type { ExtraProps } from 'react-markdown'
import { parsedElements } from './elements.ts'

/** A list whose margin is as wide as its last number: what reaches out of a block is cut off. */
export function NumberedList({ node, ...list }: ComponentProps<'ol'> & ExtraProps) {
  const last = (list.start ?? 1) + parsedElements(node, 'li').length - 1
  return <ol {...list} style={{ '--digits': String(last).length } as CSSProperties} />
}

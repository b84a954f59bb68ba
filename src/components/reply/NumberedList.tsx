import type { ComponentProps, CSSProperties } from 'react'
import type { ExtraProps } from 'react-markdown'
import { parsedElements } from './elements.ts'

/** A list whose margin is as wide as its largest number: what reaches out of a block is cut off. */
export function NumberedList({ node, ...list }: ComponentProps<'ol'> & ExtraProps) {
  let number = (list.start ?? 1) - 1
  const numbers = parsedElements(node, 'li').map(({ properties }) => {
    number = Number(properties.value ?? number + 1)
    return number
  })
  return <ol {...list} style={{ '--digits': String(Math.max(...numbers)).length } as CSSProperties} />
}

import type { Element, ElementContent, Nodes } from 'hast'
import { Children, isValidElement, type ReactElement, type ReactNode } from 'react'

type Drawn = ReactElement<{ node?: Element; children?: ReactNode; [attribute: string]: unknown }>

export const isDrawn = (child: ReactNode): child is Drawn => isValidElement(child)

/** What kind of Markdown element it was, whatever draws it. */
export const tagOf = (child: ReactNode) =>
  isDrawn(child) ? (typeof child.type === 'string' ? child.type : child.props.node?.tagName) : undefined

export const drawnElements = (children: ReactNode, ...tags: string[]): Drawn[] =>
  Children.toArray(children).filter((child): child is Drawn => tags.includes(tagOf(child) ?? ''))

/** A parsed element's children with these tags, in the order in which `drawnElements` gives them. */
export const parsedElements = (node: Element | undefined, ...tags: string[]): Element[] =>
  (node?.children ?? []).filter((child): child is Element => isTag(child, ...tags))

export const isTag = (node: ElementContent, ...tags: string[]) =>
  node.type === 'element' && tags.includes(node.tagName)

export function hasClass(node: Nodes | undefined, name: string): boolean {
  if (node?.type !== 'element') return false
  const { className } = node.properties
  return Array.isArray(className) && className.includes(name)
}

/** A new element of the parsed text. */
export const element = (
  tagName: string,
  children: ElementContent[] = [],
  properties: Element['properties'] = {},
): Element => ({ type: 'element', tagName, properties, children })

/** The word behind the three backticks, as it was written. */
export function fenceWord(code: Element): string {
  const { className } = code.properties
  const name = Array.isArray(className) && className.find((name) => String(name).startsWith('language-'))
  return name ? String(name).slice('language-'.length) : ''
}

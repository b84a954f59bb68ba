import { formulaPieces, type MathElement } from '../../../common/written/formula-signs.ts'

/** Letters and mails draw no formula: it leaves the window in letters, of which some stand above or below the line. */
export const formulaLetters = (formula: Element): Node[] =>
  formulaPieces(mathOf(formula.querySelector('math')!)).map(({ text, script }) =>
    script ? Object.assign(document.createElement(script), { textContent: text }) : new Text(text),
  )

export function paragraphOf(nodes: Node[]): HTMLElement {
  const paragraph = document.createElement('p')
  paragraph.append(...nodes)
  return paragraph
}

export const mathOf = (element: Element): MathElement => ({
  name: element.localName,
  attributes: Object.fromEntries(Array.from(element.attributes, ({ name, value }) => [name, value])),
  text: element.children.length ? '' : element.textContent,
  children: [...element.children].map(mathOf),
})

/** Colours fenced code. It is made once, for the first code: registering its languages takes longer than using them. */
import type { Element, Nodes, Root } from 'hast'
import { common, createLowlight } from 'lowlight'
import { fenceWord, hasClass } from './elements.ts'
import { plainText } from './plain-text.ts'

/** Guessing the language of a longer text would hold up the window, and it is no better a guess. */
const GUESSED_BY = 1000
/** Longer code stays plain: thousands of coloured words take too long to draw. */
const LONGEST = 60_000

let highlighter: ReturnType<typeof createLowlight> | undefined

export const colours = () => colour

function colour(tree: Root): void {
  for (const pre of fences(tree)) {
    const code = pre.children[0]
    if (code?.type !== 'element' || code.tagName !== 'code' || hasClass(code, 'language-math')) continue
    highlighter ??= createLowlight(common)
    const source = plainText(code)
    const word = fenceWord(code)
    const language = word || highlighter.highlightAuto(source.slice(0, GUESSED_BY)).data?.language
    if (!language || !highlighter.registered(language) || source.length > LONGEST) continue
    code.children = highlighter.highlight(language, source).children as Element['children']
  }
}

function* fences(node: Nodes): Generator<Element> {
  if (node.type === 'element' && node.tagName === 'pre') yield node
  else if ('children' in node) for (const child of node.children) yield* fences(child)
}

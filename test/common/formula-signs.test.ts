import katex from 'katex'
import 'katex/contrib/mhchem'
import { parseHTML } from 'linkedom'
import { expect, test } from 'vitest'
import { formulaPieces, formulaText } from '../../common/written/formula-signs.ts'
import { mathOf } from '../../src/components/reply/formula-letters.ts'

test.each([
  ['s^2 = \\frac{1}{n-1}\\sum_{i=1}^{n}(x_i-\\bar{x})^2', 's² = 1/(n − 1) ∑ᵢ₌₁ⁿ (xᵢ − x̅)²'],
  ['\\frac{-b \\pm \\sqrt{b^2-4ac}}{2a}', '(−b ± √(b² − 4ac))/(2a)'],
  ['\\frac{1}{2}x + 2\\frac{a}{b}', '1/2 x + 2 a/b'],
  ['e^{-x^2/2}, P_A, \\sqrt[3]{x}', 'e^(−x²/2), P_A, ³√x'],
  ['\\lim_{n\\to\\infty} a_n = -1', 'lim_(n→∞) aₙ = −1'],
  ['\\binom{n}{k}p^k, \\sin x, \\ln(x)', '(ⁿₖ)pᵏ, sin x, ln(x)'],
  ['\\begin{pmatrix}1&2\\\\3&4\\end{pmatrix}', '(1 2; 3 4)'],
  ["f'(x), |x| \\le 5, 10^{-3}", 'f′(x), ∣x∣ ≤ 5, 10⁻³'],
  ['\\ce{2H2 + O2 -> 2H2O}, \\ce{SO4^2-}', '2 H₂ + O₂ → 2 H₂O, SO₄²⁻'],
])('a formula reads as one would type it: %s', (tex, expected) => {
  const { document } = parseHTML(katex.renderToString(tex, { output: 'mathml', strict: false }))
  const text = formulaText(formulaPieces(mathOf(document.querySelector('math')!)))
  expect(text.replace(/\s/g, ' ')).toBe(expected)
})

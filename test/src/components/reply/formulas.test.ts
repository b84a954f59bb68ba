import type { Nodes } from 'mdast'
import { expect, test } from 'vitest'
import { markdown } from '../../../../src/components/reply/syntax.ts'
import { worked } from '../../../work.ts'

function formulas(node: Nodes): string[] {
  const [drawn] = node.data?.hChildren ?? []
  const own = drawn?.type === 'text' ? [drawn.value.trim()] : []
  return 'children' in node ? [...own, ...node.children.flatMap(formulas)] : own
}

test.each<[text: string, ...formulas: string[]]>([
  ['The area is $a^2$, or \\(b^2\\).', 'a^2', 'b^2'],
  ['It costs $5 to $10, or $5 and $10.'],
  ['From US$ 5 to 10$ and **$20**'],
  ['$$\nx_1 = 2\n- 3\n$$', 'x_1 = 2\n- 3'],
  ['So:\n\\[\n\\frac{1}{2}\n\\]\nis half.', '\\frac{1}{2}'],
  ['As \\[12\\] says, and \\$5.'],
  ['`$x$` is code, $y$ is not', 'y'],
  ['A cost of \\$3: $c = \\$3$', 'c = \\$3'],
  ['| a | b |\n|---|---|\n| $x$ | \\(y\\) |', 'x', 'y'],
  ['- a list with\n  $$\n  z\n  $$\n- more', 'z'],
  ['$$a$$ in the line, or $$ a^2 $$ there, and $$ P = R - C $$ too', 'a', 'a^2', 'P = R - C'],
  ['Mario ($), Luna ($$), Sol ($$$) or Bar ($$)'],
  ['Where $ = cheap, $$ = fair, $$$ = dear: Mario $$. A star = $$'],
  ['**$$** Mario: $$–$$$, Luna: $$, about $$ a person. Sol: $-$$'],
  ['df$column1, df$column2, echo "$HOME" and "$PATH", $total{x} or $total(y)'],
  ['ls $dir$name is code, the $ij$th one is not', 'ij'],
  ['the $i$th one, 面积$a^2$是', 'i', 'a^2'],
  ["k$_B$T, T$_c$ and E$_a$'s share", '_B', '_c', '_a'],
  ["triangle $ABC$'s sides, $n!$'s growth, '$name$' in a template", 'ABC', 'n!'],
  ['p$K_a$ is 4.7, 2$x^2$ is not df$a_b$c', 'K_a', 'x^2'],
  ["H$_2$O in m$^2$, 5$\\mu$m, x$_{max}$ and $^{14}$C in $G$'s", '_2', '^2', '\\mu', '_{max}', '^{14}', 'G'],
  ['\\\\pc\\c$\\films and \\\\pc\\d$\\photos, $_GET["a"] or $_POST["b"], gcc $^ -o $@, var$_1 and var$_2'],
  ["echo '$HOME' or '$USER's, awk '{print $1}' or $x$(y)"],
  ['$ E = mc^2 $ is known, das "$n$te" auch; $ 5 = € 4.60, $ 10 = € 9.20', 'E = mc^2', 'n'],
  ['an open $ sign, and\n\nanother $ later'],
])('%s', (text, ...expected) => {
  expect(formulas(markdown.parse(text))).toEqual(expected)
})

test('signs that never close take no time', () => {
  const start = worked()
  markdown.parse(`${'$a \\(b '.repeat(2000)}\n\n${'$$ x '.repeat(2000)}`)
  expect(worked() - start).toBeLessThan(5000)
})

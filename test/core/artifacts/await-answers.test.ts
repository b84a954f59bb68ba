import { expect, test } from 'vitest'
import awaitAnswers from '../../../core/sites/reader/await-answers.ts'

test.each([
  [
    'a line without a semicolon above',
    'f = () => {\n  g()\n  confirm("Go?") && go()\n}',
    'f = async () => {\n  g()\n  await confirm.answer("Go?") && go()\n}',
  ],
  [
    'something is done with the answer',
    'f = () => prompt("Who (all)?")?.trim()',
    'f = async () => (await prompt.answer("Who (all)?"))?.trim()',
  ],
  [
    'a helper and who calls it',
    'function sure() { return confirm("?") }\nb.onclick = () => { if (sure()) go() }',
    'async function sure() { return await confirm.answer("?") }\nb.onclick = async () => { if (await sure()) go() }',
  ],
  [
    'a private method',
    'class A { #end() { if (confirm("?")) go() } tick() { this.#end() } }',
    'class A { async #end() { if (await confirm.answer("?")) go() } async tick() { await this.#end() } }',
  ],
  [
    'the innermost function',
    'function all() { items.forEach(({ id }) => { if (id) { confirm(id) } }) }',
    'function all() { items.forEach(async ({ id }) => { if (id) { await confirm.answer(id) } }) }',
  ],
  [
    'a call that is written into the page',
    'function del(i) { confirm(i) }\nbox.innerHTML = \'<b onclick="del(1)">\' // del(1)',
    'async function del(i) { await confirm.answer(i) }\nbox.innerHTML = \'<b onclick="del(1)">\' // del(1)',
  ],
  [
    'what is made with "new"',
    'function Game() { this.end = () => { confirm("?") }; this.end() }\nnew Game()',
    'function Game() { this.end = async () => { await confirm.answer("?") }; this.end() }\nnew Game()',
  ],
  [
    'a helper in an object',
    'const ui = { sure: (q) => confirm(q) }\nb.onclick = () => { b.sure(); if (ui.sure("?")) go() }',
    'const ui = { sure: async (q) => await confirm.answer(q) }\nb.onclick = async () => { b.sure(); if (await ui.sure("?")) go() }',
  ],
  [
    'what a button does, beside its other properties',
    'make("button", { id: 1, onClick: () => confirm("?") && go() })',
    'make("button", { id: 1, onClick: async () => await confirm.answer("?") && go() })',
  ],
  [
    'a check from a table',
    'const checks = { "age": (n) => n > 17 || confirm("?") }\nif (checks[field](n)) go()',
    undefined,
  ],
  ['what runs at once', 'const app = (function () { confirm("?"); return {} })()', undefined],
  ['a constructor', 'class A { constructor() { confirm("?") } }', undefined],
  ['a script that cannot be read', 'f = () => { confirm("?") ', undefined],
])('its functions wait for an answer: %s', (_, script, waiting = script) => {
  expect(awaitAnswers(script)).toBe(waiting)
})

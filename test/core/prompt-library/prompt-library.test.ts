import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PromptTemplate } from '../../../common/prompt-library/template.ts'
import type { Client } from '../../client.ts'
import { start } from '../../start.ts'
import { callTool, nextRequest } from '../memory/asking.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const PATH = '/api/prompt-library'
const REPORT = { title: 'Weekly report', tags: 'Sales, b ,sales', body: 'Sum up {{Region}}.' }
const MATCHES = '## Prompt library matches'

const titles = async (client: Client, query = '') =>
  (await client.get(`${PATH}?${query}`)).templates.map(({ title }: PromptTemplate) => title)

test('a template is cleaned, changed as a whole or not at all, and counts only uses that came out', async () => {
  await using bench = await start()
  const { id, ...made } = await bench.post(PATH, { ...REPORT, shortcut: '/Summarize Notes' })
  expect(made).toMatchObject({ shortcut: 'summarize-notes', tags: ['sales', 'b'], variables: ['Region'] })
  for (const [patch, status, message] of [
    [{ title: ' ' }, 500, 'Give the template a title.'],
    [{ text: '' }, 500, 'Template body is required.'],
    [
      { shortcut: '-x' },
      500,
      'Shortcut must be lowercase letters, numbers, - or _ (for example /summarize).',
    ],
    [{ scope: 'all' }, 400, 'Scope must be "private" or "org".'],
    [{ starter_mode: 'tutor' }, 400, 'Starter mode must be one of chat, swarm, fanout, tournament, focus.'],
  ] as const) {
    await expect(bench.patch(`${PATH}/${id}`, { favorite: true, ...patch })).rejects.toMatchObject({
      status,
      message,
    })
  }
  await expect(bench.post(`${PATH}/${id}/use`, { values: { region: ' ' } })).rejects.toMatchObject({
    message: 'Missing value for "{{Region}}".',
  })
  expect(await bench.post(`${PATH}/${id}/use`, { values: { region: 'North' } })).toMatchObject({
    rendered: 'Sum up North.',
    template: { uses: 1, revision: 1, favorite: false },
  })

  await bench.post(PATH, {
    title: 'Letter',
    body: 'To the north',
    favorite: true,
    scope: 'org',
    projectId: 'p',
  })
  expect(await titles(bench)).toEqual(['Letter', 'Weekly report'])
  for (const query of ['q=NORTH', 'scope=org', 'project_id=p', 'favorite=1'])
    expect(await titles(bench, query), query).toEqual(['Letter'])
  expect(await bench.patch(`${PATH}/${id}`, { prompt: '{{a}}' })).toMatchObject({
    revision: 2,
    variables: ['a'],
  })
  expect(await readFile(join(bench.dir, 'prompts.json'), 'utf8')).not.toContain('variables')
})

test('the model saves, finds and fills templates, and is shown those that match', async () => {
  await using bench = await start()
  bench.app.store.settings.approvalPolicy.write = 'auto'
  expect((await callTool(bench, 'prompt_template_save', { title: 'Last words' })).result).toMatch(
    /^Saved template/,
  )
  const { id } = await bench.post(PATH, { ...REPORT, starterMode: 'Swarm' })
  expect(bench.app.promptLibrary.search({ query: 'last' })).toMatchObject([{ body: 'Go on' }])

  for (const other of ['A report, please', 'Draw a chart of sales for the weekly call'])
    expect(await nextRequest(bench, other), other).not.toContain(MATCHES)
  expect(await nextRequest(bench, 'Weekly sales?')).toContain(
    `### Weekly report [id ${id}, v1]\nScope: private, starter: swarm\nVariables: {{Region}}\nSum up {{Region}}.`,
  )
  expect(await callTool(bench, 'prompt_template_use', { id, values: { region: 7 } })).toMatchObject({
    result: 'Sum up 7.',
    meta: { templateId: id, starterMode: 'swarm' },
  })
  expect((await callTool(bench, 'prompt_library', { tag: 'SALES' })).result).toContain(
    `1 template(s) (favorites first):\n- Weekly report [id ${id}] scope private, starter swarm, used 1x, tags sales, b, variables {{Region}}\n`,
  )
})

test('a long template comes along with its beginning, and only when the question is about it', async () => {
  await using bench = await start()
  const title = 'Summarize this article for me and list the main points: The'
  await bench.post(PATH, { title, body: `${title} ${'moon '.repeat(8000)}` })
  await bench.post(PATH, { title: 'Отчёт о продажах', body: 'Für {{Größe}}, {{Отдел}}' })
  expect(await nextRequest(bench, 'What is the best pizza dough for tonight?')).not.toContain(MATCHES)
  const sent = await nextRequest(bench, 'Summarize the article in points')
  expect(sent).toContain(MATCHES)
  expect(sent.match(/moon/g)!.length).toBeLessThan(100)
  expect(await nextRequest(bench, 'Нужен отчёт о продажах')).toContain('Variables: {{Größe}}, {{Отдел}}')
})

test('that something is to be written brings no template along', async () => {
  await using bench = await start()
  for (const title of ['Write a cover letter', 'Write a polite email', 'Write a haiku'])
    await bench.post(PATH, { title, body: 'Go on' })
  for (const request of [
    'Write a cover letter for a nurse',
    'A polite email to my boss',
    'Write a haiku on rain',
  ])
    expect(await nextRequest(bench, request), request).toContain(MATCHES)
  for (const request of [
    'Write a letter to my landlord',
    'Write a polite reply',
    'How do I write a complaint?',
  ])
    expect(await nextRequest(bench, request), request).not.toContain(MATCHES)
})

test('a private template stays with its owner, a shared one in its organisation', async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { ann, bob, eve } = people
  await bench.post(PATH, { title: 'Host', body: 'a', org: 'acme' })
  const { id } = await ann.post(PATH, { ...REPORT, org: 'other' })
  expect(await nextRequest(bench, 'The weekly sales report')).not.toContain(MATCHES)
  expect((await callTool(bench, 'prompt_library')).result).not.toContain('Weekly report')
  expect([await titles(ann), await titles(bob)]).toEqual([['Weekly report'], []])
  expect(await nextRequest(bob, 'The weekly sales report')).not.toContain(MATCHES)
  expect((await callTool(bob, 'prompt_template_use', { id })).result).toContain('Not found')

  await ann.patch(`${PATH}/${id}`, { scope: 'org', org: 'other' })
  expect(await nextRequest(bob, 'The weekly sales report')).toContain('Sum up {{Region}}.')
  expect(await nextRequest(bob, 'Anything')).not.toContain(MATCHES)
  expect(await nextRequest(eve, 'The weekly sales report')).not.toContain(MATCHES)
  await bob.post(`${PATH}/${id}/use`, { values: { region: 'North' } })
  for (const method of ['PATCH', 'DELETE'])
    await expect(bob.request(method, `${PATH}/${id}`)).rejects.toMatchObject(NOT_FOUND)
  expect([await titles(eve), await titles(bob, 'scope=mine'), await titles(bench)]).toEqual([
    [],
    [],
    ['Weekly report', 'Host'],
  ])

  await ann.delete(`${PATH}/${id}`)
  await expect(bob.post(`${PATH}/${id}/bring-back`)).rejects.toMatchObject(NOT_FOUND)
  expect(await ann.post(`${PATH}/${id}/bring-back`)).toMatchObject({ title: 'Weekly report' })
})

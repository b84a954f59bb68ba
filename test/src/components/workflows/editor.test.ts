import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { Workflow } from '../../../../common/workflows/workflow.ts'
import { ownDownloads } from '../../../core/agents/crew.ts'
import { graph, saved } from '../../../core/workflows/graphs.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { clickAnswer, doubleClick, gone, named, openChat, press, pressText, see } from '../../window.ts'

const box = (label: string, status = '') =>
  `.workflows-box[aria-label^="${label},"][aria-label*="${status}. Press"]`
const field = (label: string) => `::-p-aria(${label}):is(input, textarea)`
const newest = async (bench: Bench): Promise<Workflow> => (await bench.get('/api/workflows')).workflows[0]

function joinsOf({ nodes, edges }: Workflow): string[] {
  const labelOf = (id: string) => nodes.find((node) => node.id === id)!.label
  return edges.map(({ from, to }) => `${labelOf(from)}>${labelOf(to)}`)
}

async function openPanel(bench: Bench): Promise<Page> {
  await ownDownloads()
  const page = await openChat(bench, await bench.post('/api/chats'))
  await press(page, 'Show workflows')
  await see(page, 'Templates')
  return page
}

async function middleOf(page: Page, selector: string) {
  const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}

async function drag(page: Page, from: { x: number; y: number }, to: { x: number; y: number }): Promise<void> {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  await page.mouse.move(to.x, to.y, { steps: 3 })
  await page.mouse.up()
}

async function save(bench: Bench, page: Page): Promise<Workflow> {
  const { version } = await newest(bench)
  await press(page, 'Save workflow')
  await expect.poll(async () => (await newest(bench)).version).toBe(version + 1)
  await gone(page, '::-p-text(Unsaved changes)')
  return newest(bench)
}

/** Presses Tab, or Shift and Tab, until the control of that name has the focus. */
async function tabTo(page: Page, name: string, { back = false } = {}): Promise<void> {
  const focusedName = () =>
    page.evaluate(() => {
      const focused = document.activeElement!
      return focused.ariaLabel ?? (focused.closest('label, button')?.textContent || '')
    })
  if (back) await page.keyboard.down('Shift')
  for (let steps = 0; !(await focusedName()).startsWith(name); steps++) {
    expect(steps, `${name} is not reached`).toBeLessThan(60)
    await page.keyboard.press('Tab')
  }
  if (back) await page.keyboard.up('Shift')
}

test('a double click runs a workflow once', async () => {
  await using bench = await start()
  const { id } = await saved(bench, graph({ Start: ['trigger', { message: 'Go' }], End: 'output' }))
  const page = await openPanel(bench)
  await press(page, 'Open workflow Quotes')
  await doubleClick(page, named('Run workflow'))
  await see(page, 'Workflow run started')
  await press(page, 'Run workflow')
  await expect.poll(async () => (await bench.get(`/api/workflows/${id}/runs`)).runs.length).toBe(2)
})

test('drawn, joined and run by mouse, at any pan and zoom', async () => {
  await using bench = await start()
  const page = await openPanel(bench)
  await pressText(page, 'New workflow')
  await press(page, 'Add Agent node')
  await press(page, 'Add Approval node')

  const area = await middleOf(page, '.workflows-canvas')
  const corner = { x: area.x + 300, y: area.y - 100 }
  await drag(page, corner, { x: corner.x + 50, y: corner.y - 30 })
  await press(page, 'Zoom in')
  const grabbed = await middleOf(page, box('Output'))
  await drag(page, { x: grabbed.x + 30, y: grabbed.y + 10 }, { x: grabbed.x + 270, y: grabbed.y + 70 })

  // Nodes are joined by a click on each dot, or by pulling an edge onto a node: neither twice nor to
  // themselves.
  for (const target of ['Agent', 'Agent', 'Start']) {
    await press(page, 'Connect from Start')
    await see(page, 'Now click the input')
    await press(page, `Connect into ${target}`)
    await gone(page, '::-p-text(Now click the input)')
  }
  await press(page, 'Reset view')
  await page.mouse.move(corner.x, corner.y)
  await page.mouse.wheel({ deltaY: 100 })
  await page.waitForSelector('.workflows-layer[style*="scale: 0.9"]')
  await drag(page, await middleOf(page, named('Connect from Agent')), await middleOf(page, box('Approval')))
  await drag(page, await middleOf(page, named('Connect from Approval')), await middleOf(page, box('Output')))
  await drag(page, await middleOf(page, named('Connect from Start')), corner)
  await gone(page, '::-p-text(Now click the input)')

  await page.type(field('Start message'), 'a flat')
  await page.click(box('Agent'))
  await page.type(field('Prompt template'), 'Heat ')
  await press(page, 'Insert the result of Start')
  await page.keyboard.type(' well')
  await page.click(box('Output'))
  await press(page, 'Insert the result of Agent')
  await press(page, 'Insert the result of Start')

  // The editor's copy outlasts the panel.
  await press(page, 'Hide workflows')
  await press(page, 'Show workflows')
  const workflow = await save(bench, page)
  expect(joinsOf(workflow)).toEqual(['Start>Agent', 'Agent>Approval', 'Approval>Output'])
  const [first, , agent] = workflow.nodes
  const prompt = `{{${agent.id}.output}}\n\n{{${first.id}.output}}`
  expect(workflow.nodes).toMatchObject([{ x: 40, y: 80 }, { x: 500, y: 130, config: { prompt } }, {}, {}])

  bench.model.reply({ status: 400, message: 'Too warm.' })
  await press(page, 'Run workflow')
  await page.waitForSelector(box('Agent', 'failed'))
  await page.click(box('Agent'))
  expect(await obstacles(page)).toEqual([])
  await press(page, 'Retry Agent')
  await see(page, 'Continue this workflow?')
  await clickAnswer(page, '.frame-approval button::-p-text(Allow)')
  await page.waitForSelector(box('Output', 'done'))
  await page.waitForSelector('main ::-p-text(You said: Heat a flat well)')
})

test('drawn, joined and run by keyboard', async () => {
  await using bench = await start()
  const page = await openPanel(bench)
  const { keyboard } = page
  const enter = async (name: string, options?: { back: boolean }) => {
    await tabTo(page, name, options)
    await keyboard.press('Enter')
  }
  await page.focus('.workflows')
  await enter('New workflow')
  await page.waitForSelector(box('Start'))
  await enter('Add Tournament node')
  await enter('Connect from Start')
  await keyboard.press('Escape')
  await gone(page, '::-p-text(Now click the input)')
  await keyboard.press('Enter')
  await enter('Connect into Tournament')
  await tabTo(page, 'Tournament,')
  await keyboard.press('ArrowRight')
  await keyboard.down('Shift')
  await keyboard.press('ArrowUp')
  await keyboard.up('Shift')
  await enter('Connect from Tournament')
  await enter('Connect into Output', { back: true })

  await enter('Insert the result of Start')
  await tabTo(page, 'Contestants')
  await keyboard.press('Backspace')
  await keyboard.type('2')
  await enter('Save workflow', { back: true })
  await see(page, 'Saved "New workflow"')
  const workflow = await newest(bench)
  expect(joinsOf(workflow)).toEqual(['Start>Tournament', 'Tournament>Output'])
  const prompt = `{{${workflow.nodes[0].id}.output}}`
  expect(workflow.nodes[2]).toMatchObject({ x: 70, y: 179, config: { prompt, contestants: 2 } })
  await enter('Run workflow', { back: true })
  await see(page, 'Type into "Start" what this workflow is about')
  await tabTo(page, 'Start message')
  await keyboard.type('Teas')
  await enter('Save workflow', { back: true })
  await page.waitForFunction(() => !document.body.textContent!.includes('Unsaved changes'))
  await enter('Run workflow', { back: true })
  await page.waitForSelector(box('Output', 'done'))
})

test('each template is whole in sight, has ids of its own and runs', async () => {
  await using bench = await start()
  const page = await openPanel(bench)
  const ids = new Set<string>()
  const names = ['Compare 8 Answers', 'Compare 8 Answers', 'Research -> Judge -> Report']
  for (const name of [...names, 'Fan-Out -> Council Pick -> Deploy Plan']) {
    await press(page, `New workflow from template ${name}`)
    // A newcomer's first click is "Run".
    await press(page, 'Run workflow')
    await see(page, 'Type into "Start" what this workflow is about')
    await page.type(field('Start message'), 'Teas')
    await see(page, 'Unsaved changes: Run saves them first.')
    await press(page, 'Run workflow')
    const output = await page.waitForSelector(box('Output', 'done'))
    expect(await output!.isIntersectingViewport({ threshold: 0.99 })).toBe(true)
    const { nodes } = await newest(bench)
    expect(nodes[1].config.prompt).toContain(`{{${nodes[0].id}.output}}`)
    ids.add(nodes[0].id)
    await press(page, 'Back to workflows')
  }
  expect(ids.size).toBe(4)

  // One step too many is no loss, and neither is one click too many.
  await press(page, 'Open workflow Compare 8 Answers')
  await press(page, 'Add Approval node')
  await press(page, 'Back to workflows')
  await see(page, 'unsaved changes')
  await press(page, 'Open workflow Compare 8 Answers')
  await see(page, 'Unsaved changes')
  await press(page, 'Delete workflow')
  await pressText(page, 'Undo')
  await see(page, 'Compare 8 Answers')
})

test('the list orders and joins steps; a refused save loses nothing', async () => {
  await using bench = await start()
  await saved(bench, graph({ Start: 'trigger', Crew: 'swarm', Spare: 'agent', End: 'output' }))
  const page = await openPanel(bench)
  await press(page, 'Open workflow Quotes')
  await press(page, 'Show list view')
  await press(page, 'Edit Spare')
  await page.waitForSelector('.workflows-inspector input:focus')
  await press(page, 'Delete Spare node')
  await press(page, 'Move End up')
  await page.select(named('Connect from'), 'End')
  await page.select(named('Connect from'), 'Crew')
  await press(page, 'Edit Crew')
  await page.click(field('Agents (count)'), { count: 3 })
  await page.keyboard.type('0')
  // What stands there until somebody chooses gives way to the choice.
  await page.locator('.workflows-inspector button::-p-text(github)').click()
  expect(await obstacles(page)).toEqual([])

  await page.select(named('Add step'), 'trigger')
  await press(page, 'Save workflow')
  await see(page, 'The workflow has 2 Trigger nodes (Start, Trigger)')
  await press(page, 'Delete Trigger node')
  await page.type(named('Workflow name'), ' now\n')
  await see(page, 'now"')
  const workflow = await newest(bench)
  expect(joinsOf(workflow)).toEqual(['Start>Crew', 'Crew>End'])
  expect(workflow.nodes).toMatchObject([{}, { id: 'End' }, { config: { count: 5, tools: ['github'] } }])

  await press(page, 'Delete workflow')
  await see(page, 'No workflows yet.')
})

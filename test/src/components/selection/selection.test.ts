import { readFileSync } from 'node:fs'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { messageText } from '../../../../common/chats/message-text.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openChat, press, see } from '../../window.ts'

const TOOLBAR = named('Selection actions')
const WRITTEN = readFileSync(new URL('as-written.md', import.meta.url), 'utf8').trim()

async function answered(
  bench: Bench,
  answer: string,
  question = 'Tell me',
): Promise<{ page: Page; id: string }> {
  const { id } = await bench.post('/api/chats')
  bench.model.reply(answer)
  await bench.ask(id, question)
  const page = await openChat(bench, { id })
  await page.waitForSelector('.reply-block:not(.reply-undrawn)')
  return { page, id }
}

/** Selects from the start of some words of the chat to the end of others. */
const select = (page: Page, from: string, to: string) =>
  page.evaluate(
    (from, to) => {
      const walker = document.createTreeWalker(
        document.querySelector('.chat-messages')!,
        NodeFilter.SHOW_TEXT,
      )
      const texts: Text[] = []
      while (walker.nextNode()) texts.push(walker.currentNode as Text)
      const first = texts.find(({ data }) => data.includes(from))!
      const last = texts.slice(texts.indexOf(first)).find(({ data }) => data.includes(to))!
      document.querySelector('article')!.focus({ preventScroll: true })
      getSelection()!.setBaseAndExtent(
        first,
        first.data.indexOf(from),
        last,
        last.data.indexOf(to) + to.length,
      )
    },
    from,
    to,
  )

/** Selects words and presses a button of the toolbar. */
async function actOn(page: Page, from: string, to: string, action: string): Promise<void> {
  await page.evaluate(() => getSelection()!.removeAllRanges())
  await gone(page, TOOLBAR)
  let isLost = true
  while (isLost) {
    await select(page, from, to)
    // A list that still scrolls closes the toolbar again.
    const found = await page.waitForFunction(
      (selector) => {
        // The message box has taken the focus for what was done before.
        if (getSelection()!.isCollapsed) return 'lost'
        const button = document.querySelector<HTMLElement>(selector)
        if (button) button.click()
        else document.dispatchEvent(new Event('selectionchange'))
        return button && 'pressed'
      },
      { polling: 150 },
      named(action),
    )
    isLost = (await found.jsonValue()) === 'lost'
  }
}

test('"Copy as Markdown" gives what the model wrote, and sound Markdown of what the selection cuts', async () => {
  await using bench = await start()
  const { page } = await answered(bench, WRITTEN)
  await page.browserContext().overridePermissions(bench.url, ['clipboard-read', 'clipboard-sanitized-write'])
  await page.setViewport({ width: 1440, height: 1400 })
  await see(page, 'Add row')
  await page.waitForSelector('.reply:has(.katex):has([class^=hljs])')
  const cases = [
    ['Which', 'That is all.', WRITTEN],
    ['Which', 'first', 'Which drive fills up first'],
    ['drive', 'fills', 'drive fills'],
    ['fills', 'arch', '## fills up first\n\nThe **arch**'],
    ['report', 'week', '[report](https://example.org/a?b=1&c=2) and `df -h`. It grows by $x^2$ a *week*'],
    ['a drive', 'Copy', '3. a drive\n   - a *big* one\n   - a cheap one\n4. Copy'],
    ['Photos', '0.9', '| Drive | Used |\n| --- | --- |\n| Photos | **4.9** TB |\n| Films | 0.9 |'],
    ['tenth', 'warn', '> tenth free.\n>\n> Always.\n\n```python\ndef warn\n```'],
    ['85', 'Measure', '```python\n85:\n\n\n        print("<full> &amp; more")\n```\n\n- [x] Measure'],
  ]
  for (const [from, to, markdown] of cases) {
    await actOn(page, from, to, 'Copy selection as Markdown')
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(markdown)
  }
})

test('what is copied arrives in a letter, a sheet and a plain editor without the window around it', async () => {
  await using bench = await start()
  const { page } = await answered(bench, WRITTEN, 'Two drives:\n  one is full\n\n\nDisks\t0.9')
  await page.browserContext().overridePermissions(bench.url, ['clipboard-read', 'clipboard-sanitized-write'])
  await page.setViewport({ width: 1440, height: 1400 })
  await see(page, 'Add row')
  await page.waitForSelector('.reply:has(.katex):has([class^=hljs])')
  const cases = [
    ['archive', 'archive', 'archive', 'archive'],
    [
      'first',
      'week',
      '<h2>first</h2><p>The <strong>archive</strong> does, see <a href="https://example.org/a?b=1&amp;c=2">the report</a> and <code>df -h</code>. It grows by x<sup>2</sup> a <em>week</em></p>',
      'first\n\nThe archive does, see the report and df -h. It grows by x² a week',
    ],
    ['cheap', 'Copy', '<ol start="3"><li><ul><li>cheap one</li></ul></li><li>Copy</li></ol>', ''],
    [
      'Drive',
      'Archive',
      '<table cellpadding="4"><thead><tr><th>Drive</th><th>Used</th></tr></thead><tbody><tr><td>Archive</td><td></td></tr></tbody></table>',
      'Drive\tUsed\nArchive\t',
    ],
    [
      '3.3',
      'Photos',
      '<table cellpadding="4"><tbody><tr><td></td><td>3.3 TB</td></tr><tr><td>Photos</td><td></td></tr></tbody></table>',
      '\t3.3 TB\nPhotos\t',
    ],
    ['4.9', 'TB', '<strong>4.9</strong> TB', '4.9 TB'],
    ['85', 'more', '<pre><code>85:\n\n\n        print("&lt;full&gt; &amp;amp; more</code></pre>', ''],
    ['Measure', 'Order', '<ul><li>Measure</li><li>☐ Order</li></ul>', '- Measure\n- ☐ Order'],
    [
      'Two',
      '0.9',
      'Two drives:<br>&nbsp; one is full<br><br><br>Disks<span style="white-space: pre;">\t</span>0.9',
      'Two drives:\n  one is full\n\n\nDisks\t0.9',
    ],
  ]
  for (const [from, to, html, text] of cases) {
    await select(page, from, to)
    await copyByKeys(page)
    expect((await clipboard(page, 'text/html')).replaceAll('\n<', '<')).toBe(html)
    if (text) expect(await clipboard(page, 'text/plain')).toBe(text)
  }
  await actOn(page, 'Films', 'Keep', 'Copy selection')
  await expect.poll(() => clipboard(page, 'text/html')).toMatch(/^<table .+<td>Films<.+<blockquote>/)

  await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.composer-foot')!))
  await copyByKeys(page)
  expect(await clipboard(page, 'text/html')).not.toMatch(/<p>(<div|<\/p>)/)

  await press(page, 'Copy reply')
  await expect.poll(() => clipboard(page, 'text/plain')).toBe(WRITTEN)
  const html = await clipboard(page, 'text/html')
  expect(html).toMatch(
    /^<h2>Which .+<\/h2>\s<p>The <strong>archive<.+ by x<sup>2<\/sup> a <em>week<.+<th .+☑ Measure/s,
  )
})

test('the toolbar stays beside its text while something above grows, and goes when the text moves', async () => {
  await using bench = await start()
  const { page } = await answered(bench, `${'Some words.\n\n'.repeat(60)}The end.`)
  await see(page, 'The end.')
  await select(page, 'The', 'end.')
  const toolbar = (await page.waitForSelector(TOOLBAR))!
  await page.evaluate(async () => {
    document.querySelector('article')!.style.paddingTop = '100px'
    document.querySelector('#messages')!.scrollTop += 100
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  })
  expect(await toolbar.isVisible()).toBe(true)
  await page.evaluate(() => document.querySelector('#messages')!.scrollBy(0, -50))
  await gone(page, TOOLBAR)
})

test('the part of a long answer that nobody has seen yet is copied like the rest', async () => {
  await using bench = await start()
  const { page } = await answered(bench, `# Start\n\n${'Some **strong** words.\n\n'.repeat(1200)}The end.`)
  await page.browserContext().overridePermissions(bench.url, ['clipboard-read', 'clipboard-sanitized-write'])
  await page.waitForSelector('.reply-undrawn')
  await select(page, 'Start', 'The end.')
  await copyByKeys(page)
  expect(await clipboard(page, 'text/plain')).not.toContain('*')
  expect((await clipboard(page, 'text/html')).match(/<strong>/g)).toHaveLength(1200)
})

const LOOSE = `1. First

   - see [my list](/api/files/f_1)

2. Second

| Day | Plan |
|--|--|
| Monday | ~~Train~~<br>Bus |

$$x^2$$

\`\`\`c
#include <stdio.h>

int a;
\`\`\`

\`\`\`mermaid
graph LR
  Start --> End
\`\`\`

![A cat](https://example.org/cat.png)`

test('lists with room, lines within cells, diagrams and files of this PC are copied sensibly', async () => {
  await using bench = await start()
  const { page } = await answered(bench, LOOSE)
  await page.browserContext().overridePermissions(bench.url, ['clipboard-read', 'clipboard-sanitized-write'])
  await page.waitForSelector('.reply:has([class^=hljs]):has(.diagrams-picture)')
  await press(page, 'Copy reply')
  await expect
    .poll(() => clipboard(page, 'text/html'))
    .toMatch(
      /<li>see my list<.+<s>Train<\/s><br>Bus.+<p>x<sup>2<\/sup><\/p>\s<pre>.+<a href="https:\/\/example.org\/cat.png">A cat</s,
    )
  await select(page, 'First', 'picture from')
  await copyByKeys(page)
  expect(await clipboard(page, 'text/plain')).toBe(
    '1. First\n\n   - see my list\n2. Second\n\nDay\tPlan\nMonday\tTrain Bus\n\nx²\n\n#include <stdio.h>\n\nint a;\n\ngraph LR\n  Start --> End\n\nA cat',
  )
  const clean = /^<ol start="1">.+<s>Train<\/s><br>Bus.+<p>x<sup>2<\/sup><\/p><pre>/s
  expect(await clipboard(page, 'text/html')).toMatch(clean)
  const dragged = await page.evaluate(() => {
    const dataTransfer = new DataTransfer()
    const start = new DragEvent('dragstart', { dataTransfer, bubbles: true })
    getSelection()!.anchorNode!.dispatchEvent(start)
    return dataTransfer.getData('text/html')
  })
  expect(dragged).toMatch(clean)
})

async function copyByKeys(page: Page): Promise<void> {
  await page.keyboard.down('Control')
  await page.keyboard.press('c')
  await page.keyboard.up('Control')
}

const clipboard = (page: Page, type: string) =>
  page.evaluate(async (type) => {
    const [copied] = await navigator.clipboard.read()
    return (await copied.getType(type)).text()
  }, type)

test('a long selection is asked about by its first 4000 characters, and a short one quoted', async () => {
  await using bench = await start()
  const long = `Start ${'word 😀 '.repeat(720)}end.`
  const { page, id } = await answered(bench, long)

  await actOn(page, 'Start', 'word', 'Quote selection')
  await page.waitForSelector(`${named('Quoted selection')} ::-p-text(Start word)`)
  await page.waitForSelector('#composer:focus')

  bench.model.reply('What is your question?')
  await actOn(page, 'Start', 'end.', 'Ask about selection')
  await see(page, 'What is your question?')
  await gone(page, TOOLBAR)
  const { messages } = await bench.get(`/api/chats/${id}`)
  expect(messageText(messages[2]).split('\n\n')).toEqual([
    `> ${[...long].slice(0, 4000).join('')}`,
    expect.stringContaining('Please ask for my question'),
    '[Selection truncated to 4000 characters.]',
  ])
})

test('the mouse opens it, Escape ends it, a blocked copy is offered by hand, and the setting switches it off', async () => {
  await using bench = await start()
  const { page } = await answered(bench, 'Wordsworth wrote of daffodils.')
  const selectWord = () => page.click('.reply p', { count: 2, offset: { x: 20, y: 10 } })

  await selectWord()
  await page.waitForSelector(TOOLBAR)
  expect(await obstacles(page)).toEqual([])
  await page.keyboard.press('Escape')
  await page.waitForSelector('#composer:focus')
  expect(await page.$(TOOLBAR)).toBeNull()

  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('Refused'))
    document.execCommand = () => false
  })
  await selectWord()
  await press(page, 'Copy selection')
  await page.waitForSelector(`${named('Copy fallback text')}:focus`)
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('Wordsworth')
  await press(page, 'Close copy fallback')

  await selectWord()
  await page.waitForSelector(TOOLBAR)
  await bench.put('/api/settings', { selectionToolbar: false })
  await gone(page, TOOLBAR)
  await selectWord()
  await page.waitForSelector(named('Highlight selection'))
})

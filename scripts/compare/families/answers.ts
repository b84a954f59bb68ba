// biome-ignore-all lint/performance/useDomNodeTextContent: as it is seen, line by line
/** Answers of the model as they show in the window, line by line. */
import type { Program } from '../program.ts'
import { inChat, settled } from '../window.ts'

// biome-ignore format: each use is a line
export const uses: Record<string, string> = {
  'address': 'Anna Berg\nLindenweg 4\n50667 Köln',
  'lines cut at 72 letters': 'The storm came in the night and took the roof of the old barn with it,\nso the farmer called his neighbours, and they worked until the morning\nto save the hay.',
  'lines cut before a capital': '> On Monday we shall meet at the station at nine, and then go on by bus to\n> Hamburg.\n\nFine.',
  'German lines cut': 'Der Sturm kam in der Nacht und nahm das Dach der alten Scheune mit auf die\nStraße.',
  'German list, lines cut': '- Der Sturm kam in der Nacht und nahm das Dach der alten Scheune mit auf die\n  Straße.\n- Kurz',
  'lines cut at 50 letters': 'The storm came in the night and took the roof\nof the old barn with it, so the farmer called\nhis neighbours.',
  'facts line by line': '**Price:** 10 €\n**Size:** M\n**Colour:** red',
  'a sentence per line': 'First sentence.\nSecond sentence.\nThird one.',
  'poem': 'The sun goes down,\nthe moon comes up,\nand I drink tea\nout of my cup.',
  'table with a line below': '| A | B |\n|---|---|\n| 1 | 2 |\n\nText below',
  'steps': '1. Mix the flour\n2. Add eggs\n   - three\n   - beaten\n3. Bake',
  'ticks': '- [ ] milk\n- [x] eggs',
  'formula': 'It is $a+b$, and $$c^2$$',
  'prices in dollars': 'It costs $5 today and $10 tomorrow.',
  'code': 'Run this:\n\n```bash\nnpm start\n```\n\nThen wait.',
  'headings': '# Trip\n\nBy bus.\n\n## Day 1\n\nRome.',
  'links': 'See [the map](https://x.example/map) or https://x.example/list.',
  'letter': 'Dear Ben,\n\nthank you for the book.\n\nKind regards\nAnna',
  'HTML': 'a<br>b, and <b>bold</b>',
  'stars and lines': '5 * 3 = 15, snake_case_name, 2*3*4',
  'emoji': 'Great 🎉 see you 👋',
  'German quotes': '„Guten Tag“, sagte er – und ging.',
}

/** All in one chat, so that the window opens once. */
export async function setUp(program: Program): Promise<Record<string, string>> {
  const chat = await program.newChat()
  for (const [name, answer] of Object.entries(uses))
    await program.turn(`Show me: ${name}`, [answer], { chat })
  return inChat(program, chat, async (page) => {
    const texts: Record<string, string> = {}
    let last = ''
    for (const article of await page.$$('article')) {
      await article.scrollIntoView()
      await article.evaluate((one) => one.setAttribute('data-read', ''))
      const text = await settled(
        page,
        () => document.querySelector<HTMLElement>('[data-read]')!.innerText,
        60,
      )
      await article.evaluate((one) => one.removeAttribute('data-read'))
      const asked = /Show me: (.*)/.exec(text)?.[1]
      // Below an answer stands what it took.
      if (asked) last = asked
      else texts[last] = text.replace(/.* tok\/s .*/, '')
    }
    return texts
  })
}

export const use = async (_: Program, __: string, about: { name: string; shared: Record<string, string> }) =>
  about.shared[about.name] ?? 'not there'

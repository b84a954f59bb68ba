/** Files: what does the model get of an attached one, and what do the tools find on this PC? */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Reply } from '../outside.ts'
import type { Program } from '../program.ts'

const FILES = join(import.meta.dirname, '..', 'files')

// biome-ignore format: each use is a line
const ATTACHED: Record<string, string | Buffer> = {
  'notes.txt': 'Call Ben tomorrow.\nBuy milk.',
  'notes.md': '# Notes\n\n- Call **Ben**\n- Buy milk\n\nPrice: 12.50 €',
  'list.csv': 'Name,Age\nAnn,30\nBen,20\n',
  'German.csv': 'Name;Betrag\nAnna;12,50\nBernd;1.200,00\n',
  'data.json': '{"name":"Ann","pets":["cat","dog"]}',
  'page.html': '<html><head><title>Trip</title><style>p{color:red}</style></head><body><h1>Trip</h1><p>By <b>bus</b> to Rome.</p></body></html>',
  'script.py': 'for i in range(3):\n    print(i)\n',
  'settings.yaml': 'name: Ann\npets:\n  - cat\n',
  'mail.eml': 'From: Ann <ann@x.example>\r\nTo: me@x.example\r\nSubject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\r\nMIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary="b"\r\n\r\n--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\nHello there, see you on Friday.\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>Hello <b>there</b>, see you on Friday.</p>\r\n--b--\r\n',
  'dentist.ics': 'BEGIN:VCALENDAR\r\nVERSION:2.0\r\nBEGIN:VEVENT\r\nUID:1\r\nDTSTART:20270503T090000\r\nDTEND:20270503T100000\r\nSUMMARY:Dentist\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n',
  'ann.vcf': 'BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Ann Berg\r\nTEL:0151 100\r\nEND:VCARD\r\n',
  'film.srt': '1\n00:00:01,000 --> 00:00:03,000\nHello!\n\n2\n00:00:04,000 --> 00:00:06,000\nGoodbye.\n',
  'long.txt': Array.from({ length: 3000 }, (_, i) => `Line ${i + 1} of a long story about the sea.`).join('\n'),
  'log.txt': Array.from({ length: 60 }, (_, i) => `error ${i}: disk full`).join('\n'),
  ...Object.fromEntries(['letter.docx', 'minutes.docx', 'table.docx', 'recipe.docx', 'fuel.xlsx', 'members.xlsx', 'weeks.xlsx'].map((name) => [name, readFileSync(join(FILES, name))])),
}

// biome-ignore format: each use is a line
const FOLDER: Record<string, string | Buffer> = {
  'log.txt': ATTACHED['log.txt'],
  'notes.md': '# Notes\n\nCall Ben (tomorrow)\nPrice: 12.50 €\nC++ and C#\nWhat? Yes.\nfoo.bar\n',
  'one-line.json': JSON.stringify({ a: 'x'.repeat(500), key: 'needle', b: 'y'.repeat(500), other: 'needle two' }),
  'shopping.txt': 'Subject: my list\nFrom: me\n\nMilk\nEggs\n',
  'parcels.txt': 'Received: from Ann 3 boxes\nDate: today\n\nAll fine\n',
  'mail.eml': ATTACHED['mail.eml'],
}

const find = (path: string, content: string) => ({ search_files: { root: `<${path}>`, content } })
const read = (path: string, more = {}) => ({ read_file: { path: `<${path}>`, ...more } })
const edit = (from: string, to: string) => ({
  edit_file: { path: '<notes.md>', old_text: from, new_text: to },
})
// biome-ignore format: each use is a line
const CALLS: Record<string, Reply> = {
  'search a word': find('log.txt', 'error 5'),
  'search a word that is everywhere': find('log.txt', 'error'),
  'search a pattern': find('log.txt', 'error 1\\d:'),
  'search brackets': find('notes.md', 'Ben (tomorrow)'),
  'search a price': find('notes.md', '12.50'),
  'search C++': find('notes.md', 'C++'),
  'search a question': find('notes.md', 'What?'),
  'search in a long line': find('one-line.json', 'needle'),
  'search a folder': find('', 'Milk'),
  'search names': { search_files: { root: '<>', name: '*.md' } },
  'read a log': read('log.txt'),
  'read some lines': read('log.txt', { offset: 10, limit: 5 }),
  'read a list that looks like a mail': read('shopping.txt'),
  'read a list of parcels': read('parcels.txt'),
  'read a mail': read('mail.eml'),
  'read JSON': read('one-line.json'),
  'read by another name of the argument': { read_file: { file_path: '<notes.md>' } },
  'list a folder': { list_directory: { path: '<>' } },
  'write a file': { write_file: { path: '<new.txt>', content: 'a' } },
  'change a price': edit('Price: 12.50 €', 'Price: 13 €'),
  'change a line': edit('What? Yes.', 'What? No.'),
  'change a word that is not there': edit('Paul', 'Peter'),
  'a command': { run_powershell: { command: 'echo hello' } },
  'a command that finds nothing': { run_powershell: { command: 'grep nothing <notes.md>' } },
  'two commands, the first fails': [{ run_powershell: { command: 'cat <nothing>' } }, { run_powershell: { command: 'echo second' } }],
  'a file after one that is not there': [read('nothing.txt'), { write_file: { path: '<after.txt>', content: 'x' } }],
}

type Use = { attached: string } | { calls: Reply }
export const uses: Record<string, Use> = Object.fromEntries([
  ...Object.keys(ATTACHED).map((attached) => [`attach ${attached}`, { attached }]),
  ...Object.entries(CALLS).map(([name, calls]) => [name, { calls }]),
])

export function setUp({ home }: Program): string {
  const folder = join(home, 'Documents')
  mkdirSync(folder, { recursive: true })
  for (const [name, text] of Object.entries(FOLDER)) writeFileSync(join(folder, name), text)
  return folder
}

export async function use(
  program: Program,
  what: Use,
  { name, shared: folder }: { name: string; shared: string },
) {
  if ('attached' in what) return attach(program, what.attached, ATTACHED[what.attached])
  const text = JSON.stringify(what.calls).replace(/<([\w.-]*)>/g, (_, file) => join(folder, file))
  const { asked, steps } = await program.turn(`Please ${name}`, [JSON.parse(text), 'Done.'])
  // What is found, without the heading above it.
  return [...asked, ...steps.map((step) => step.replace(/^(search_files done): .*:\n/, '$1\n'))].join('\n')
}

/** What a model reads of an attached file. */
export async function attach(program: Program, name: string, file: string | Buffer): Promise<string> {
  const { id } = await program.upload(name, file)
  const { requests } = await program.turn('What is in this file?', ['Fine.'], { files: [id] })
  const { content } = requests[0].body.messages.findLast(({ role }: { role: string }) => role === 'user')
  const text =
    typeof content === 'string'
      ? content
      : content.map((part: any) => part.text ?? `[${part.type}]`).join('\n')
  return text.length < LONG
    ? text
    : `${text.slice(0, 1500)}\n…\n${text.slice(-500)}\n(${text.length} characters)`
}

const LONG = 4000

/** PDFs: what does the model read of one, and what can be found in it? */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pdfFile, pdfOf, pdfStream } from '../../../test/fakes/office-files.ts'
import type { Reply } from '../outside.ts'
import type { Program } from '../program.ts'
import { attach } from './files.ts'

const lease = [
  'Lease between Anna Berg and Franz King',
  'The rent is 800 EUR a month',
  'Notice: three months',
]

/** A page with these lines, each a text at its place. */
const page = (...pieces: [x: number, y: number, text: string][]) =>
  pdfOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[4 0 R]>>',
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F1 3 0 R>>>>/Contents 5 0 R>>',
    pdfStream(pieces.map(([x, y, text]) => `BT /F1 12 Tf ${x} ${y} Td (${text}) Tj ET`).join('\n')),
  ])

const FILES = {
  'lease.pdf': pdfFile(lease),
  'long.pdf': pdfFile(Array.from({ length: 30 }, (_, i) => `${i + 1}. The sea. `.repeat(40))),
  'scan.pdf': pdfFile(['']),
  'broken.pdf': pdfFile(lease).subarray(0, 300),
  // biome-ignore format: as it looks
  'bill.pdf': page(
    [50, 700, 'Item'],  [300, 700, 'Price'],
    [50, 680, 'Chair'], [300, 680, '149.00'],
    [50, 660, 'Lamp'],  [300, 660, '35.00'],
    [50, 640, 'Total'], [300, 640, '184.00'],
  ),
}
const inside = (name: string) => `<${name}>`

// biome-ignore format: each use is a line
const CALLS: Record<string, Reply> = {
  'read a lease': { read_file: { path: inside('lease.pdf') } },
  'read a long one': { read_file: { path: inside('long.pdf') } },
  'read the last pages of a long one': { read_file: { path: inside('long.pdf'), offset: 25 } },
  'read a bill': { read_file: { path: inside('bill.pdf') } },
  'read a scan': { read_file: { path: inside('scan.pdf') } },
  'search the rent': { search_files: { root: inside(''), content: 'rent is' } },
  'search a name': { search_files: { root: inside(''), name: '*.pdf' } },
  'change one': { edit_document: { path: inside('lease.pdf'), ops: [{ op: 'replace_paragraph', find: '800', text: '850' }] } },
  'sum a bill up': { sheet_query: { path: inside('bill.pdf'), aggregations: [{ fn: 'sum', col: 'Price' }] } },
}

type Use = { attached: keyof typeof FILES } | { calls: Reply } | { words: string }
export const uses: Record<string, Use> = Object.fromEntries([
  ...Object.keys(FILES).map((attached) => [`attach ${attached}`, { attached }]),
  ...Object.entries(CALLS).map(([name, calls]) => [name, { calls }]),
  ...['Franz King', 'three months'].map((words) => [`look for "${words}"`, { words }]),
])

export async function setUp(program: Program): Promise<void> {
  // This one reads text only, as most free models do.
  program.model = { provider: 'openrouter', id: 'fake/small-free' }
  for (const [name, file] of Object.entries(FILES)) writeFileSync(join(program.home, name), file)
  await program.upload('our lease.pdf', FILES['lease.pdf'])
}

export async function use(program: Program, what: Use, { name }: { name: string }) {
  if ('attached' in what) return attach(program, what.attached, FILES[what.attached])
  if ('words' in what) {
    const { results } = await program.get(`/api/search?q=${encodeURIComponent(what.words)}`)
    return results.map(({ type, title, snippet }: any) => `${type} ${title}: ${snippet ?? ''}`).join('\n')
  }
  const text = JSON.stringify(what.calls).replace(/<([\w.]*)>/g, (_, file) => join(program.home, file))
  const { asked, steps } = await program.turn(`Please ${name}`, [JSON.parse(text), 'Done.'])
  return [...asked, ...steps].join('\n')
}

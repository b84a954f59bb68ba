import { expect, test } from 'vitest'
import { validateMermaid } from '../../../common/diagrams/validate-mermaid.ts'
import { validateVegaLite } from '../../../common/diagrams/validate-vega-lite.ts'

const times = <T>(count: number, each: (n: number) => T) => Array.from({ length: count }, (_, n) => each(n))
const flow = (...lines: string[]) => ['flowchart TD', ...lines].join('\n')
const chain = (count: number) => flow(times(count, (n) => `n${n}`).join(' --> '))

test.each<[string, string, string[]]>([
  ['nothing', ' \n', ['diagram is empty']],
  [
    'too much, and everything forbidden',
    flow('A[< SCRIPT>]', 'click A href "JavaScript:go()"').padEnd(20_001),
    [
      'diagram is too large (20001 characters, max 20000)',
      'diagrams must not contain <script>',
      'diagrams must not contain javascript: URLs',
      'diagrams must not contain click actions',
      'diagrams must not contain href links',
    ],
  ],
  ['"click" in labels', flow('A[Wait; click OK] -->|click it| Click', 'Click -- click again --> hrefs'), []],
  ['"click" in a message', 'sequenceDiagram\nU->>B: Click Save; click OK', []],
  ['a theme and a comment first', `%%{init: {}}%%\n%% Login\n${flow('A')}`, []],
  [
    'a capital',
    'Flowchart TD\nA',
    [
      'unsupported diagram type "Flowchart" (expected flowchart, sequenceDiagram, classDiagram, stateDiagram, erDiagram, gantt or pie)',
    ],
  ],
  ['64 nodes', chain(64), []],
  ['65 nodes', chain(65), ['too many nodes (65, max 64)']],
  [
    'nine children',
    flow(...times(9, (n) => `A --> n${n}`)),
    ['too many nodes at depth 2 (9, max 8 per depth)'],
  ],
  ['a ladder of labelled edges', flow(...times(12, (n) => `n${n} -->|yes| n${n + 1}`)), []],
  ['a ring without a root', flow(...times(9, (n) => `A --> n${n} --> A`)), []],
  ['201 edges', flow(...times(201, () => 'A --> B')), ['too many connections (max 200)']],
  ['many states', `stateDiagram-v2\n${times(70, (n) => `A --> n${n}`).join('\n')}`, []],
])('a diagram with %s', (_, source, errors) => {
  expect(validateMermaid(source)).toMatchObject({ ok: !errors.length, errors })
})

const chart = (more: object) => ({
  data: { values: [{ a: 1 }] },
  mark: { type: 'line' },
  encoding: { x: { field: 'a' } },
  ...more,
})

test.each<[string, unknown, string[]]>([
  ['broken JSON, however long', '{'.padEnd(100_001), ['chart spec is not valid JSON']],
  ['a list', '[]', ['chart spec must be a JSON object']],
  ['200 points', chart({ data: { values: times(200, () => ({})) } }), []],
  [
    '201 points',
    chart({ data: { values: times(201, () => ({})) } }),
    ['too many data points (201, max 200)'],
  ],
  [
    'a long text',
    JSON.stringify(chart({ data: { values: ['x'.repeat(100_000)] } })),
    ['chart spec is too large (100078 characters, max 100000)', 'chart data is too large'],
  ],
  [
    'everything wrong',
    { data: { url: { href: 1 } }, mark: 'arc', transform: [{ url: 'x'.repeat(4000) }] },
    [
      'Vega-Lite spec must not contain "url"',
      'Vega-Lite spec must not contain "href"',
      'Vega-Lite spec must not contain "url"',
      'chart spec needs data.values as an array of points',
      'unsupported chart mark "arc" (expected bar, line, point or area)',
      'chart spec needs encoding.x or encoding.y',
      'chart transform is too large',
    ],
  ],
  [
    'a layer of numbers on its bars',
    chart({ mark: undefined, layer: [{ mark: 'bar' }, { mark: 'text' }] }),
    [],
  ],
  [
    'two charts in layers',
    chart({ mark: undefined, layer: [{ mark: 'bar' }, { mark: 'line' }] }),
    ['unsupported chart mark "bar + line" (expected bar, line, point or area)'],
  ],
  [
    'lists 40,000 deep',
    JSON.stringify(chart({ deep: 0 })).replace(':0', `:${'['.repeat(4e4)}${']'.repeat(4e4)}`),
    [],
  ],
])('a chart with %s', (_, spec, errors) => {
  expect(validateVegaLite(spec)).toMatchObject({ ok: !errors.length, errors })
})

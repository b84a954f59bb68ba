import { expect, test } from 'vitest'
import { readZip } from '../../../core/documents/zip.ts'
import { runProgram } from '../../../core/system/platform.ts'
import { createZip, makeZip } from '../../../core/system/zip-writer.ts'

const ENTRIES = [
  { name: 'word/Größe.xml', data: 'größer' },
  { name: 'empty', data: '' },
  { name: '__proto__', data: new Uint8Array([0, 255]) },
]

/** Another program's reading of an archive: it checks every checksum and both headers. */
async function readElsewhere(archive: Buffer) {
  const script = `import io, json, sys, zipfile
z = zipfile.ZipFile(io.BytesIO(sys.stdin.buffer.read()))
print(json.dumps([z.testzip(), [[i.filename, z.read(i).hex(), i.date_time[:3]] for i in z.infolist()]]))`
  return JSON.parse((await runProgram('python3', ['-c', script], { input: archive })).out)
}

test('an archive is read back whole, by our reader and by another', async () => {
  const hex = ENTRIES.map(({ name, data }) => [name, Buffer.from(data).toString('hex')])
  const archive = makeZip(ENTRIES)
  expect([...readZip(archive)].map(([name, data]) => [name, data.toString('hex')])).toEqual(hex)
  expect(await readElsewhere(archive)).toEqual([null, hex.map((entry) => [...entry, [1980, 1, 1]])])

  const site = createZip([{ path: 'index.html', content: 'a' }])
  expect(await readElsewhere(site)).toEqual([null, [['index.html', '61', [1980, 0, 0]]]])
})

test('no entries give the end record alone, and what no field holds gives no archive', () => {
  expect(makeZip([]).toString('hex')).toBe(`504b0506${'00'.repeat(18)}`)
  expect(() => makeZip([{ name: 'n'.repeat(65_536), data: '' }])).toThrow(RangeError)
})

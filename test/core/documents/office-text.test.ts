import { expect, test } from 'vitest'
import { officeText } from '../../../core/documents/office-text.ts'
import { wordFile, zip } from '../../fakes/office-files.ts'

const REL = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'

const workbook = (sheet: string) =>
  zip({
    'xl/workbook.xml': `<workbook ${REL}><sheets><sheet r:id="rId1" name="Q&amp;A"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Target="/xl/worksheets/first.xml" Id="rId1"/></Relationships>',
    'xl/sharedStrings.xml': '<sst><si><r><t>Al</t></r><r><t>ice</t></r></si><si><t>Bob</t></si></sst>',
    'xl/styles.xml':
      '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="dd.mm.yyyy"/></numFmts><cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/></cellXfs></styleSheet>',
    'xl/worksheets/first.xml': `<x:worksheet xmlns:x="m"><x:sheetData>${sheet.replace(/<(\/?)(\w)/g, '<$1x:$2')}</x:sheetData></x:worksheet>`,
  })

test('a workbook reads as its rows, with every kind of cell', () => {
  const sheet = `
    <row r="1"><c t="s" r="A1"><v>0</v></c><c r="C1" t="s"><v>1</v></c></row>
    <row r="4"/>
    <row r="5"><c r="A5"><v>1.5</v></c><c r="B5" s="1"><v>45292</v></c><c r="C5"><f>SUM(A1:A3)</f><v>6</v></c>
      <c r="D5"><f>NOW()</f></c><c t="inlineStr"><is><t>here</t></is></c><c r="F5" t="b"><v>1</v></c></row>
    <row r="6"><c r="AAAAAAA6"><v>7</v></c></row>`
  const [summary, , name, ...rows] = officeText(workbook(sheet), 'xlsx').split('\n')
  expect(summary).toBe('Document Studio (xlsx): Q&A: 4 rows x 51 cols')
  expect(name).toBe('Q&A')
  expect(rows.slice(0, 3)).toEqual(['Alice\t\tBob', '', '1.5\t2024-01-01\t6\t=NOW()\there\tTRUE'])
  expect(rows[3]).toBe(`${'\t'.repeat(50)}7`)
})

test('a presentation reads slide by slide, in the order of their numbers', () => {
  const slide = (...texts: string[]) =>
    `<p:sld xmlns:p="p" xmlns:a="a">${texts.map((text) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`).join('')}</p:sld>`
  const file = zip({
    'ppt/slides/slide10.xml': slide('Last'),
    'ppt/slides/slide2.xml': slide('Plan', 'One', 'Two'),
    'ppt/slides/slide1.xml': slide(),
  })
  expect(officeText(file, 'pptx')).toBe(
    'Document Studio (pptx): Slide 1: Slide; Slide 2: Plan; Slide 3: Last\n\n' +
      'Slide 1: Slide\n\nSlide 2: Plan\n- One\n- Two\n\nSlide 3: Last',
  )
})

test('a Word file reads whole', () => {
  const paragraphs = ['Report', ...Array.from({ length: 9 }, (_, i) => `Paragraph ${i + 1}`)]
  expect(officeText(wordFile(paragraphs), 'docx')).toBe(
    `Document Studio (docx): Report\n\n${paragraphs.join('\n')}`,
  )
  const broken = zip({
    'word/document.xml': '<w:document xmlns:w="w"><w:p><w:t>Still here</w:t></w:p></w:document>',
  })
  expect(officeText(broken, 'docx')).toContain('\n\nStill here')
})

test('what is no Office file, or unpacks without end, is refused', () => {
  expect(() => officeText(Buffer.from('plain text, long enough'), 'docx')).toThrow('not a valid Office')
  // One that admits its size is not unpacked at all.
  const bomb = wordFile(['Plan'])
  bomb.writeUInt32LE(300 * 1024 ** 2, bomb.lastIndexOf('PK\x01\x02') + 24)
  expect(() => officeText(bomb, 'docx')).toThrow('that file could not be read.')
})

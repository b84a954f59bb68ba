import { MAX_TEXT } from '../system/reader.ts'
import { workbook } from './workbook.ts'
import { readXml } from './xml.ts'
import { readZip } from './zip.ts'

/** The files inside an Office file, by name. */
export type Parts = Map<string, Buffer>
type OfficeKind = 'xlsx' | 'docx' | 'pptx'

export interface OfficeContent {
  summary: string
  text: string
}

const MAX_HEADING = 2000

const READERS: Record<
  OfficeKind,
  (parts: Parts, bytes: Uint8Array) => OfficeContent | Promise<OfficeContent>
> = {
  xlsx: workbook,
  docx: wordDocument,
  pptx: presentation,
}

/** Everything that can be read of a Word, Excel or PowerPoint file, after one line that sums it up. */
export async function officeText(bytes: Uint8Array, kind: OfficeKind): Promise<string> {
  const { summary, text } = await READERS[kind](readZip(bytes), bytes)
  return `Document Studio (${kind}): ${summary}\n\n${text}`.slice(0, MAX_TEXT)
}

/** The paragraphs of a Word document, one a line. */
export async function wordText(bytes: Uint8Array): Promise<string> {
  return (await wordParagraphs(readZip(bytes), bytes)).join('\n')
}

async function wordDocument(parts: Parts, bytes: Uint8Array): Promise<OfficeContent> {
  const paragraphs = await wordParagraphs(parts, bytes)
  return {
    summary: paragraphs[0]?.slice(0, MAX_HEADING) ?? '(untitled section)',
    text: paragraphs.join('\n'),
  }
}

async function wordParagraphs(parts: Parts, bytes: Uint8Array): Promise<string[]> {
  try {
    const { default: mammoth } = await import('mammoth')
    const { value } = await mammoth.extractRawText({ buffer: Buffer.from(bytes) })
    return value.split(/\n+/).filter((line) => line.trim())
  } catch {
    return paragraphTexts(parts.get('word/document.xml'))
  }
}

function presentation(parts: Parts): OfficeContent {
  const slides = [...parts.keys()]
    .map((name) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1]))
    .filter((number) => number >= 0)
    .sort((a, b) => a - b)
    .map((number, i) => {
      const [title = 'Slide', ...bullets] = paragraphTexts(parts.get(`ppt/slides/slide${number}.xml`))
      return { heading: `Slide ${i + 1}: ${title}`, bullets }
    })
  if (!slides.length) throw new Error('that presentation has no slides.')
  return {
    summary: slides.map((slide) => slide.heading).join('; '),
    text: slides
      .map(({ heading, bullets }) => [heading, ...bullets.map((bullet) => `- ${bullet}`)].join('\n'))
      .join('\n\n'),
  }
}

/** The paragraphs of a document or a slide that hold text. */
function paragraphTexts(xml: Buffer | undefined): string[] {
  const paragraphs: string[] = []
  let paragraph = ''
  readXml(xml, {
    text: (text, element) => {
      if (element === 't') paragraph += text
    },
    close: (element) => {
      if (element !== 'p') return
      if (paragraph.trim()) paragraphs.push(paragraph)
      paragraph = ''
    },
  })
  return paragraphs
}

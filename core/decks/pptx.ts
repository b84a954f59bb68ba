/** A deck as a PowerPoint file, with its speaker notes. The same deck always gives the same bytes. */
import { THEMES } from '../../common/deck-themes.ts'
import { type DeckContent, THEME_LABELS, type ThemeId } from '../../common/decks.ts'
import {
  coreProperties,
  officeType,
  type PackagePart,
  packOffice,
  relationships,
} from '../documents/write/package.ts'
import {
  COLOR_MAP,
  masterAndLayout,
  PRESENTATION,
  presentationPart,
  presentationXml,
  slideList,
  slideParts,
} from '../documents/write/presentation.ts'
import { type Shape, shapeTree, textParagraph } from '../documents/write/shapes.ts'
import { themePart } from '../documents/write/theme.ts'
import { validateDeck } from './model.ts'
import { masterShapes, SLIDE, slideShapes } from './slides.ts'

const MAKER = 'Brennic AI Deck Studio'
const NOTES_SIZE = 12

/** A printed page of notes shows the slide, and the notes below it. */
const NOTES_COLUMN = { x: 685_800, width: 5_486_400 }
const PICTURE: Shape = {
  id: 3,
  name: 'Slide',
  placeholder: 'slide',
  box: { ...NOTES_COLUMN, y: 685_800, height: 3_086_100 },
}
const NOTES: Shape = {
  id: 2,
  name: 'Notes',
  placeholder: 'body',
  box: { ...NOTES_COLUMN, y: 4_114_800, height: 4_343_400 },
  paragraphs: [],
}

/** What can be repaired in the deck is. */
export function buildPptx(input: unknown): Uint8Array {
  const deck = validateDeck(input, { clamp: true })
  const { bg, title, body, accent } = THEMES[deck.theme]
  const properties = [coreProperties(deck.title, MAKER), applicationProperties(deck.slides.length)]
  return packOffice([
    relationships('', [
      ['officeDocument', PRESENTATION],
      ['core-properties', properties[0].name],
      ['extended-properties', properties[1].name],
    ]),
    ...slideList(deck.slides.length, { ...SLIDE, notes: true }),
    ...masterAndLayout(masterShapes(deck), { background: bg, title, body, bullet: accent }),
    theme(deck.theme),
    ...notesMaster(),
    ...properties,
    ...deck.slides.flatMap((_, index) => slideWithNotes(deck, index)),
  ])
}

function theme(id: ThemeId): PackagePart {
  const { bg, title, body, accent, accent2 } = THEMES[id]
  const accents = [accent, accent2, body, accent, accent2, body]
  return themePart(THEME_LABELS[id], { dark: title, light: bg, accents, link: accent, followedLink: accent2 })
}

function slideWithNotes(deck: DeckContent, index: number): PackagePart[] {
  const number = index + 1
  const { shapes, ownLook } = slideShapes(deck, index)
  const paragraphs = deck.slides[index].notes
    .split('\n')
    .map((line) => textParagraph(line, { size: NOTES_SIZE }))
  const notes = presentationXml('notes', `<p:cSld>${shapeTree([PICTURE, { ...NOTES, paragraphs }])}</p:cSld>`)
  return [
    ...slideParts(number, shapes, {
      ownLook,
      refersTo: [['notesSlide', `../notesSlides/notesSlide${number}.xml`]],
    }),
    ...presentationPart(`ppt/notesSlides/notesSlide${number}.xml`, 'notesSlide', notes, [
      ['slide', `../slides/slide${number}.xml`],
      ['notesMaster', '../notesMasters/notesMaster1.xml'],
    ]),
  ]
}

function notesMaster(): PackagePart[] {
  const xml = presentationXml('notesMaster', `<p:cSld>${shapeTree([PICTURE, NOTES])}</p:cSld>${COLOR_MAP}`)
  return presentationPart('ppt/notesMasters/notesMaster1.xml', 'notesMaster', xml, [
    ['theme', '../theme/theme1.xml'],
  ])
}

const applicationProperties = (slides: number): PackagePart => ({
  name: 'docProps/app.xml',
  type: officeType('extended-properties'),
  xml:
    '<Properties xmlns="http://schemas.openxmlformats.org/officeDocument/2006/extended-properties">' +
    `<Application>${MAKER}</Application><PresentationFormat>On-screen Show (16:9)</PresentationFormat>` +
    `<Slides>${slides}</Slides></Properties>`,
})

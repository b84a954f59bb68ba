/** A slide on the screen: a title with bullets, whatever its layout. */
import { type CSSProperties, type Ref, useEffect } from 'react'
import { THEMES } from '../../../common/deck-themes.ts'
import type { DeckSlide, ThemeId } from '../../../common/decks.ts'
import { OWN_MARK } from '../../../common/marked-text.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { MarkedText } from '../widgets/MarkedText.tsx'
import { Modal } from '../widgets/Modal.tsx'
import { showSlide } from './actions.ts'

interface ShownSlide {
  slides: DeckSlide[]
  /** Below 0 when there are no slides. */
  index: number
  theme: ThemeId
}

const STEPS = new Map([
  ['ArrowRight', 1],
  ['ArrowLeft', -1],
])

/** How many characters fill a slide at full size, and how many each line costs beside its words. */
const FULL_SLIDE = 560
const LINE_COST = 50

export function SlidePreview({ ref, slides, index, theme }: ShownSlide & { ref: Ref<HTMLElement> }) {
  const slide = slides.at(index)
  return (
    <section ref={ref} className="decks-preview" aria-label="Slide preview">
      <p className="note" aria-live="polite">
        Preview · Slide {index + 1} of {slides.length}
      </p>
      <div className="decks-frame" style={coloursOf(theme)}>
        {slide && <Slide {...slide} />}
      </div>
      <p className="decks-notes">
        {slide?.notes && (
          <>
            <span className="note">Speaker notes: </span>
            {slide.notes}
          </>
        )}
      </p>
      <div className="actions decks-bar" data-steps>
        <Steps slides={slides} index={index} words={['Previous', 'Next']} />
      </div>
    </section>
  )
}

export function Presentation({ slides, index, theme, onExit }: ShownSlide & { onExit(): void }) {
  // The window hears the keys: a button that has become disabled under the focus passes none on.
  useEffect(() => {
    const turn = ({ key }: KeyboardEvent) => {
      const step = STEPS.get(key)
      if (step && slides[index + step]) showSlide(index + step)
    }
    addEventListener('keydown', turn)
    return () => removeEventListener('keydown', turn)
  }, [slides, index])

  return (
    <Modal label="Presentation" className="decks-presentation" onClose={onExit}>
      <div className="actions decks-bar">
        <p aria-live="polite">
          Slide {index + 1} of {slides.length}
        </p>
        <div className="actions" data-steps>
          <Steps slides={slides} index={index} words={['Previous slide', 'Next slide']} />
          <ActionButton size="sm" onClick={onExit}>
            Exit presentation
          </ActionButton>
        </div>
      </div>
      <div className="decks-frame" style={coloursOf(theme)}>
        <Slide {...slides[index]} />
      </div>
    </Modal>
  )
}

/** As in the exported file. */
function coloursOf(theme: ThemeId): CSSProperties {
  const { bg, title, body, accent } = THEMES[theme]
  return {
    '--slide': `#${bg}`,
    '--title': `#${title}`,
    '--body': `#${body}`,
    '--mark': `#${accent}`,
  } as CSSProperties
}

function Steps({ slides, index, words }: Omit<ShownSlide, 'theme'> & { words: [back: string, on: string] }) {
  return (
    <>
      <ActionButton
        size="sm"
        aria-label="Previous slide"
        disabled={index <= 0}
        onClick={() => showSlide(index - 1)}
      >
        {words[0]}
      </ActionButton>
      <ActionButton
        size="sm"
        aria-label="Next slide"
        disabled={index >= slides.length - 1}
        onClick={() => showSlide(index + 1)}
      >
        {words[1]}
      </ActionButton>
    </>
  )
}

/** A slide with much to say gets smaller letters, so that all of it stays in view. */
function Slide({ title, bullets }: DeckSlide) {
  const lines = bullets.filter((bullet) => bullet.trim())
  const load = lines.reduce((sum, line) => sum + line.length + LINE_COST, 3 * title.length)
  const scale = Math.min(1, Math.sqrt(FULL_SLIDE / load))
  return (
    <div className="decks-slide" style={{ '--scale': scale } as CSSProperties}>
      <h4 dir="auto">
        <MarkedText>{title}</MarkedText>
      </h4>
      <ul dir="auto">
        {lines.map((line, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two bullets may be alike
          <li key={i} className={OWN_MARK.test(line) ? '-ms-[1.1em] list-none' : undefined}>
            <MarkedText>{line}</MarkedText>
          </li>
        ))}
      </ul>
    </div>
  )
}

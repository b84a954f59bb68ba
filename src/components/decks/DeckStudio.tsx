import { useEffect, useRef, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { moveAmongRows } from '../widgets/arrow-keys.ts'
import { ModalDialog } from '../widgets/ModalDialog.tsx'
import { loadDecks, selectDeck } from './actions.ts'
import { DeckEditor } from './DeckEditor.tsx'
import { NewDeck } from './NewDeck.tsx'
import './decks.css'
import { countNoun } from '../../../common/text.ts'

export function DeckStudio() {
  const { decks, selectedId, edited, error } = useAppStore((state) => state.deckStudio)
  const wantedId = useAppStore((state) => state.ui.deckId)
  const deck = decks?.find(({ id }) => id === selectedId)
  const editor = useRef<HTMLDivElement>(null)
  // The form for a new deck stands first; a deck that was asked for is brought into view.
  const [timesAsked, setTimesAsked] = useState(0)
  const reveal = () => setTimesAsked((times) => times + 1)

  useEffect(() => {
    void loadDecks(wantedId).then(() => wantedId && setTimesAsked((times) => times + 1))
  }, [wantedId])

  useEffect(() => {
    if (timesAsked) editor.current?.scrollIntoView()
  }, [timesAsked])

  const close = () => useAppStore.getState().setUi({ decks: false, deckId: null })
  return (
    <ModalDialog open wide title="Deck Studio" onClose={close}>
      <div className="desk decks">
        <nav aria-label="Your decks" onKeyDown={moveAmongRows}>
          <h3>Your decks</h3>
          {decks?.length === 0 && <p className="note">No decks yet. Create one on the right.</p>}
          {decks?.map(({ id, title, slides, theme }) => (
            <button
              key={id}
              type="button"
              className="row"
              title={title}
              aria-label={`Open deck ${title}`}
              aria-current={id === selectedId}
              onClick={() => {
                selectDeck(id)
                reveal()
              }}
            >
              <span>
                {title}
                <small>
                  {countNoun(slides.length, 'slide')} · {edited[id] ? 'unsaved' : theme}
                </small>
              </span>
            </button>
          ))}
        </nav>
        <div className="desk-sheet decks-sheet">
          {error && (
            <p className="notice" data-tone="bad" role="alert">
              {error}
            </p>
          )}
          <div className="decks-sections">
            <NewDeck onCreated={reveal} />
            <div ref={editor}>
              {deck && (
                <DeckEditor key={deck.id} deck={edited[deck.id] ?? deck} isEdited={!!edited[deck.id]} />
              )}
            </div>
          </div>
        </div>
      </div>
    </ModalDialog>
  )
}

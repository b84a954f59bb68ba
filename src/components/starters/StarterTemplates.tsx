import { useEffect, useState } from 'react'
import { DEFAULT_CATEGORY, fillBlanks, type Starter } from '../../../common/starters.ts'
import { holdsWords } from '../../../common/words.ts'
import { useUiText } from '../../i18n/language.ts'
import type { BarProps } from '../../slots/bars.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Chips, SearchBox } from '../widgets/fields.tsx'
import { focusMessageBox } from '../widgets/focus-message-box.ts'
import { Badge } from '../widgets/marks.tsx'
import { putDraft } from '../widgets/put-draft.ts'
import { EditForm, FillForm, SaveForm } from './forms.tsx'
import { OwnTemplates } from './OwnTemplates.tsx'
import { Shelf } from './Shelf.tsx'
import './starters.css'

const ALL = 'All'

/** What an empty chat opens with. A chosen template lands in the message box; nothing is sent. */
export function StarterTemplates({ chatId }: BarProps) {
  const t = useUiText()
  const starters = useAppStore((state) => state.starters)
  const hasDraft = useAppStore((state) => !!state.drafts[chatId ?? NO_CHAT]?.trim())
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState(ALL)
  const [filled, setFilled] = useState<Starter>()
  const [edited, setEdited] = useState<Starter>()
  /** The title that the form for a new template opened with. */
  const [newTitle, setNewTitle] = useState<string>()
  const { loadStarters, applyStarter: countUse } = useAppStore.getState()
  useEffect(() => void loadStarters(), [loadStarters])

  const words = search.trim()
  const matching = starters.filter((starter) => matches(starter, category, words))
  const categories = new Set([ALL, ...starters.map(({ category }) => category || DEFAULT_CATEGORY)])

  function insert(text: string): void {
    putDraft(chatId, text)
    setFilled(undefined)
  }

  function take({ id }: Starter, text: string): void {
    void countUse(id)
    insert(text)
  }

  function choose(starter: Starter): void {
    if (starter.placeholders.length) {
      setEdited(undefined)
      setFilled(starter)
    } else take(starter, starter.template)
  }

  return (
    <section className="starters" aria-label="Starter templates">
      <header>
        <div>
          <h1>{t('emptyTitle')}</h1>
          <p>Pick a starting point, fill in the blanks, and it lands in the message box for you to review.</p>
        </div>
        <div className="starters-tools">
          <SearchBox
            label="Search starter templates"
            hint="Search templates"
            text={search}
            onChange={setSearch}
          />
          <ActionButton disabled={!hasDraft || newTitle !== undefined} onClick={() => setNewTitle('')}>
            Save draft as template
          </ActionButton>
        </div>
      </header>
      {newTitle !== undefined && (
        <SaveForm
          key={newTitle}
          chatId={chatId}
          title={newTitle}
          search={words}
          onClose={backToMessageBox(() => setNewTitle(undefined))}
        />
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: these are buttons, not fields */}
      <div className="starters-categories" role="group" aria-label="Template categories">
        <Chips options={[...categories]} chosen={category} onPress={setCategory} />
      </div>
      {filled && (
        <FillForm
          key={`fill ${filled.id}`}
          starter={filled}
          onInsert={(values) => take(filled, fillBlanks(filled.template, values))}
          onClose={backToMessageBox(() => setFilled(undefined))}
        />
      )}
      {edited && (
        <EditForm
          key={`edit ${edited.id}`}
          starter={edited}
          onClose={backToMessageBox(() => setEdited(undefined))}
        />
      )}
      {matching.length || !starters.length ? (
        <Shelf key={`${category} ${words}`} starters={matching} onChoose={choose} />
      ) : (
        <div className="empty stack justify-items-center">
          <p>No templates match{search && ` "${search}"`}.</p>
          {words && (
            <ActionButton
              size="sm"
              className="max-w-full"
              aria-label="Save search as template"
              onClick={() => setNewTitle(words)}
            >
              <span className="truncate">Save "{words}" as a template</span>
            </ActionButton>
          )}
          {words && newTitle !== undefined && !hasDraft && (
            <p>Save it, then edit the text in Your templates below.</p>
          )}
        </div>
      )}
      <OwnTemplates onChoose={choose} onEdit={setEdited} onInsert={insert} />
      <footer>
        <Badge>Agents & modes tips are in the Agents & modes category</Badge>
      </footer>
    </section>
  )
}

/** Closes a form; the person goes on in the message box. */
const backToMessageBox = (close: () => void) => () => {
  close()
  focusMessageBox()
}

function matches(
  { title, description, category, template, tags = [] }: Starter,
  chosen: string,
  words: string,
) {
  const text = [title, description, category, template, ...tags].join(' ')
  return (chosen === ALL || chosen === (category || DEFAULT_CATEGORY)) && holdsWords(text, words)
}

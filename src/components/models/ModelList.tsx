import { Check, RefreshCw } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useMemo, useState } from 'react'
import { type ModelRef, modelKey, toRef } from '../../../common/models/models.ts'
import { mayPay } from '../../store/model-reach.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { Badge } from '../widgets/marks.tsx'
import { groupModels, isChosen, isDefaultAgent, type ModelRow, modelMarks } from './model-groups.ts'

interface ModelListProps {
  value?: ModelRef | null
  includeHermes: boolean
  search: string
  onSearch(text: string): void
  onChoose(model: ModelRef): void
  close(): void
}

/** The focus stays in the search field; the arrow keys move a mark through the models, and Enter takes it. */
export function ModelList({ value, includeHermes, search, onSearch, onChoose, close }: ModelListProps) {
  const models = useAppStore((state) => state.models)
  const allowPaid = useAppStore(mayPay)
  const isLimited = useAppStore((state) => isLimitedWebUser(state.web))
  const groups = useMemo(
    () => groupModels(models, { search, includeHermes, allowPaid, isLimited }),
    [models, search, includeHermes, allowPaid, isLimited],
  )
  const rows = groups.flatMap((group) => group.rows)
  const [markedKey, setMarkedKey] = useState<string>()
  // Enter takes a model that is not there only when the arrow keys went to it.
  const present = rows.filter((row) => !row.offline)
  const marked =
    rows.find((row) => modelKey(row) === markedKey) ??
    present.find((row) => isChosen(row, value)) ??
    present.at(0)
  const listId = useId()
  const rowId = (row: ModelRow) => `${listId}-${rows.indexOf(row)}`
  const { refreshModels, setUi } = useAppStore.getState()

  useEffect(() => void refreshModels(), [refreshModels])

  const markedId = marked && rowId(marked)
  useEffect(() => {
    if (markedId) document.getElementById(markedId)?.scrollIntoView({ block: 'nearest' })
  }, [markedId])

  function press(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const from = marked ? rows.indexOf(marked) : step === 1 ? -1 : 0
    const next = step && rows.at((from + step) % rows.length)
    if (next) setMarkedKey(modelKey(next))
    else if (event.key === 'Enter' && marked) onChoose(toRef(marked))
    else return
    event.preventDefault()
  }

  return (
    <div className="models-list">
      <div className="models-search">
        <input
          {...textInput(search, (text) => {
            onSearch(text)
            setMarkedKey(undefined)
          })}
          type="text"
          role="combobox"
          aria-label="Search models"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={markedId}
          placeholder="Search models"
          autoComplete="off"
          spellCheck={false}
          autoFocus
          onFocus={({ target }) => target.select()}
          onKeyDown={press}
        />
        <IconButton icon={RefreshCw} label="Refresh model list" onClick={() => void refreshModels(true)} />
      </div>
      <div id={listId} className="models-options" role="listbox" aria-label="Models">
        {groups.map(({ title, rows }) => (
          // biome-ignore lint/a11y/useSemanticElements: a group of options
          <div key={title} role="group" aria-label={title}>
            <div className="models-group-title" aria-hidden>
              {title}
            </div>
            {rows.map((row) => (
              <Model
                key={modelKey(row)}
                id={rowId(row)}
                row={row}
                isMarked={row === marked}
                isChosen={isChosen(row, value)}
                onChoose={() => onChoose(toRef(row))}
              />
            ))}
          </div>
        ))}
        {!rows.length && search && <p className="empty">No model is called that. Try fewer letters.</p>}
      </div>
      {!isLimited && (
        <footer>
          <button
            type="button"
            className="link"
            aria-label="Manage local models"
            onClick={() => {
              close()
              setUi({ settings: true, settingsTab: 'models', settingsSection: 'Local Models Hub' })
            }}
          >
            Manage local models…
          </button>
          <small>Download, unload and delete offline models in Settings → Models.</small>
        </footer>
      )}
    </div>
  )
}

interface ModelProps {
  id: string
  row: ModelRow
  isMarked: boolean
  isChosen: boolean
  onChoose(): void
}

function Model({ id, row, isMarked, isChosen, onChoose }: ModelProps) {
  const name = row.name || row.id
  return (
    <button
      id={id}
      type="button"
      role="option"
      className={`models-option ${isMarked ? 'models-marked' : ''}`}
      tabIndex={-1}
      aria-selected={isChosen}
      aria-label={`Use ${name}`}
      onClick={onChoose}
    >
      <span dir="auto">{name}</span>
      {isDefaultAgent(row) && <Badge tone="accent">Default agent</Badge>}
      {isChosen && <Check />}
      <small>
        {modelMarks(row).map(([text, tone]) => (
          <Badge key={text} tone={tone}>
            {text}
          </Badge>
        ))}
      </small>
    </button>
  )
}

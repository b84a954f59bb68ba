import { Download, RefreshCw } from 'lucide-react'
import { useDeferredValue, useEffect, useState } from 'react'
import { filterBookmarks } from '../../../common/chats/bookmarks.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { download } from '../widgets/download.ts'
import { Chips, SearchBox } from '../widgets/fields.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { SavedMessage } from './SavedMessage.tsx'
import './bookmarks.css'

async function exportAll(): Promise<void> {
  const { exportBookmarks, toast } = useAppStore.getState()
  download('bookmarks.md', await exportBookmarks())
  toast('Bookmarks exported', 'ok')
}

/** Every bookmarked message, to find, to go back to and to take along. */
export function SavedMessagesPanel() {
  const rows = useAppStore((state) => state.bookmarks)
  const { refreshBookmarks } = useAppStore.getState()
  const [text, setText] = useState('')
  const [chosenTag, chooseTag] = useState('')
  const [edited, edit] = useState<string | null>(null)
  useEffect(() => void useAppStore.getState().refreshBookmarks(), [])

  const tags = [...new Set(rows.flatMap(({ bookmark }) => bookmark.tags))].sort()
  // With its last message a tag goes, and could no longer be switched off.
  const tag = tags.includes(chosenTag) ? chosenTag : ''
  const shown = filterBookmarks(rows, useDeferredValue(text).trim(), tag)
  return (
    <div className="bookmarks-panel">
      <SearchBox label="Search saved messages" text={text} onChange={setText} />
      <div className="bookmarks-tools">
        {tags.length > 0 && <TagFilter tags={tags} chosen={tag} onChange={chooseTag} />}
        <IconButton icon={RefreshCw} size={14} label="Refresh saved messages" onClick={refreshBookmarks} />
        <ActionButton
          size="sm"
          variant="ghost"
          icon={Download}
          aria-label="Export bookmarks"
          onClick={() => toastFailure(exportAll())}
        >
          Export
        </ActionButton>
      </div>
      {shown.map((row) => {
        const key = `${row.chatId} ${row.msgId}`
        return <SavedMessage key={key} id={key} row={row} isEdited={key === edited} onEdit={edit} />
      })}
      {!shown.length && (
        <p className="empty">
          {rows.length
            ? 'No saved messages match this search.'
            : 'No bookmarks yet. Hover a message and click Bookmark.'}
        </p>
      )}
    </div>
  )
}

interface TagFilterProps {
  tags: string[]
  /** The chosen tag; empty for all. */
  chosen: string
  onChange(tag: string): void
}

function TagFilter({ tags, chosen, onChange }: TagFilterProps) {
  return (
    <fieldset aria-label="Filter by tag">
      <Chips
        options={[{ value: '', label: 'All' }, ...tags]}
        chosen={chosen}
        onPress={(tag) => onChange(tag === chosen ? '' : tag)}
        nameOf={(tag) => (tag ? `Filter by tag ${tag}` : 'Clear tag filter')}
      />
    </fieldset>
  )
}

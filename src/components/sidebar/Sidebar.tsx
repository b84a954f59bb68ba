import { useDeferredValue, useMemo, useState } from 'react'
import { ELEMENT_IDS } from '../../constants.ts'
import { useUiText } from '../../i18n/language.ts'
import { sidebarTop } from '../../slots/sidebar.ts'
import { Entries } from '../widgets/Entries.tsx'
import { SearchBox } from '../widgets/fields.tsx'
import { BulkActions } from './BulkActions.tsx'
import { ArchiveSwitch, SelectButton, TagFilter } from './ChatFilters.tsx'
import { ChatHistory } from './ChatHistory.tsx'
import { parseChatFilter } from './filter.ts'
import type { ArchiveFilter } from './lists.ts'
import { PlaceLinks } from './PlaceLinks.tsx'
import { StartButtons } from './StartButtons.tsx'
import { useSelection } from './selection.ts'
import './sidebar.css'

/** The list of chats with what starts, finds and sorts them. */
export function Sidebar() {
  const t = useUiText()
  const [text, setText] = useState('')
  const [tags, setTags] = useState<string[]>([])
  const [archive, setArchive] = useState<ArchiveFilter>('active')
  const selection = useSelection()
  const choice = useMemo(() => ({ filter: parseChatFilter(text), tags, archive }), [text, tags, archive])
  // What is typed shows at once; a long list follows.
  const listed = useDeferredValue(choice)
  return (
    <aside className="sidebar" id={ELEMENT_IDS.chatList} aria-label="Chat list" tabIndex={-1}>
      <Entries of={sidebarTop} />
      <StartButtons />
      <PlaceLinks />
      <SearchBox
        label="Search chats"
        hint={t('searchChats')}
        text={text}
        onChange={setText}
        title="Search chats (Ctrl/Cmd+K opens command palette)"
      />
      <div className="sidebar-filters note">
        <TagFilter chosen={tags} onChange={setTags} />
        <div>
          <ArchiveSwitch value={archive} onChange={setArchive} />
          <SelectButton {...selection} />
        </div>
        {selection.isOn && <BulkActions {...selection} />}
      </div>
      <ChatHistory choice={listed} selection={selection} />
    </aside>
  )
}

import { X } from 'lucide-react'
import { useState } from 'react'
import { normalizeTags } from '../../../common/chats/tags.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import type { Work } from '../widgets/work.ts'
import { ViewHeader } from './ViewHeader.tsx'

interface TagsViewProps {
  chatId: string
  tags: string[]
  setTags(tags: string[]): void
  save(tags: string[]): void
  back(): void
  isBusy: boolean
  run: Work['run']
}

const ADDING_KEYS = ['Enter', ',']

const withTags = (tags: string[], text: string) => normalizeTags([...tags, ...text.split(',')])

/** Adds and removes a chat's tags; nothing is kept before "Save tags". */
export function TagsView({ chatId, tags, setTags, save, back, isBusy, run }: TagsViewProps) {
  const [text, setText] = useState('')
  const [suggested, setSuggested] = useState<string[]>([])

  const add = () => {
    setTags(withTags(tags, text))
    setText('')
  }
  const suggest = () =>
    run('suggest', async () => {
      const { suggestTags, toast } = useAppStore.getState()
      const { tags } = await suggestTags(chatId)
      setSuggested(tags)
      if (!tags.length) toast('No tag suggestions right now')
    })

  return (
    <div className="sidebar-menu-view">
      <ViewHeader title="Add tags" back={back} />
      <div className="sidebar-tags">
        {tags.map((tag) => (
          <span key={tag} className="badge">
            #{tag}
            <button
              type="button"
              aria-label={`Remove tag ${tag}`}
              onClick={() => setTags(tags.filter((other) => other !== tag))}
            >
              <X />
            </button>
          </span>
        ))}
        {!tags.length && <small>No tags yet</small>}
      </div>
      <div className="sidebar-with-button">
        <input
          {...textInput(text, setText)}
          aria-label="New tags, comma separated"
          placeholder="new-tag, another"
          autoFocus
          onKeyDown={(event) => {
            if (!ADDING_KEYS.includes(event.key) || event.nativeEvent.isComposing) return
            event.preventDefault()
            add()
          }}
        />
        <ActionButton size="sm" aria-label="Add tag" onClick={add}>
          Add
        </ActionButton>
      </div>
      {suggested.length > 0 && (
        <div className="sidebar-tags">
          <small>Suggestions (click to add):</small>
          {suggested.map((tag) => (
            <button
              key={tag}
              type="button"
              className="chip"
              aria-label={`Add suggested tag ${tag}`}
              onClick={() => setTags(withTags(tags, tag))}
            >
              #{tag}
            </button>
          ))}
        </div>
      )}
      <div className="actions">
        <ActionButton
          size="sm"
          variant="primary"
          disabled={isBusy}
          onClick={() => save(withTags(tags, text))}
        >
          Save tags
        </ActionButton>
        <ActionButton size="sm" disabled={isBusy} onClick={suggest}>
          Suggest tags
        </ActionButton>
      </div>
    </div>
  )
}

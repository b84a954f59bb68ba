import { useEffect, useMemo } from 'react'
import { useAppStore } from '../../store/store.ts'
import { Chips, flipped } from '../widgets/fields.tsx'
import { turnSideways } from '../widgets/in-view.ts'
import { type ArchiveFilter, tagCounts } from './lists.ts'
import type { Selection } from './selection.ts'

const SHOWN_TAGS = 12

interface TagFilterProps {
  chosen: string[]
  onChange(tags: string[]): void
}

/** The most used tags. A chosen one stays in reach also when others have overtaken it. */
export function TagFilter({ chosen, onChange }: TagFilterProps) {
  const chats = useAppStore((state) => state.chats)
  const counts = useMemo(() => tagCounts(chats), [chats])
  const shown = counts.filter(([tag], index) => index < SHOWN_TAGS || chosen.includes(tag))
  // A tag that no chat bears any more has no button, so nobody could take it back.
  useEffect(() => {
    const borne = chosen.filter((tag) => counts.some(([other]) => other === tag))
    if (borne.length < chosen.length) onChange(borne)
  }, [chosen, counts, onChange])
  if (!shown.length) return null
  return (
    <fieldset className="sidebar-tag-filter" aria-label="Tag filter" onWheel={turnSideways}>
      <Chips
        options={shown.map(([tag, count]) => ({ value: tag, label: `#${tag} ${count}` }))}
        chosen={chosen}
        onPress={(tag) => onChange(flipped(chosen, tag))}
        nameOf={(tag) => `Filter by tag ${tag}`}
      />
    </fieldset>
  )
}

const ARCHIVE_FILTERS: { value: ArchiveFilter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'active', label: 'Active' },
  { value: 'archived', label: 'Archived' },
]

interface ArchiveFilterProps {
  value: ArchiveFilter
  onChange(value: ArchiveFilter): void
}

export function ArchiveSwitch({ value, onChange }: ArchiveFilterProps) {
  return (
    <fieldset aria-label="Archive filter">
      <span>Show:</span>
      <Chips
        options={ARCHIVE_FILTERS}
        chosen={value}
        onPress={onChange}
        nameOf={(name) => `Show ${name} chats`}
      />
    </fieldset>
  )
}

export function SelectButton({ isOn, ids, flip }: Selection) {
  return (
    <>
      <button
        type="button"
        className="chip sidebar-select"
        aria-label={isOn ? 'Exit select mode' : 'Select chats'}
        aria-pressed={isOn}
        onClick={flip}
      >
        {isOn ? 'Done selecting' : 'Select'}
      </button>
      {isOn && <span>{ids.size} selected</span>}
    </>
  )
}

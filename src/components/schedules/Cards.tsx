import { type ReactNode, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'

/** How many cards are drawn at a time: an imported calendar may bring thousands. */
const AT_A_TIME = 100

interface CardsProps<Item> {
  of: Item[]
  /** What stands here without any cards. */
  empty: string
  children(item: Item): ReactNode
}

export function Cards<Item>({ of: items, empty, children: card }: CardsProps<Item>) {
  const [drawn, setDrawn] = useState(AT_A_TIME)
  const isLoaded = useAppStore((state) => state.schedulesLoaded)
  if (!items.length) return isLoaded && <p className="empty">{empty}</p>
  return (
    <>
      <ul className="stack schedules-cards">{items.slice(0, drawn).map(card)}</ul>
      {items.length > drawn && (
        <ActionButton size="sm" variant="ghost" onClick={() => setDrawn(drawn + AT_A_TIME)}>
          Show more ({items.length - drawn})
        </ActionButton>
      )}
    </>
  )
}

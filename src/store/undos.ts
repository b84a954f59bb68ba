import { atStart, onEvents, type Slice } from './state.ts'

interface UndosSlice {
  /** The ids of what models have changed that can still be taken back. */
  undos: string[]
}

atStart({ take: ({ undos }) => ({ undos }) })

onEvents({
  undo: ({ id, isOpen }, set) =>
    set(({ undos }) => {
      const others = undos.filter((other) => other !== id)
      return { undos: isOpen ? [...others, id] : others }
    }),
})

export const undos: Slice<UndosSlice> = () => ({ undos: [] })

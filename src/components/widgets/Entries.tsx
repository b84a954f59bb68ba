import type { ComponentType } from 'react'
import { Guard } from './Guard.tsx'

type EntriesProps<Props> = Props & { of: readonly ComponentType<Props>[] }

/** Draws everything that is entered for one place, in order, each with a guard of its own. */
export function Entries<Props extends object>({ of: views, ...props }: EntriesProps<Props>) {
  return views.map((View, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a table does not change while the program runs
    <Guard key={index}>
      <View {...(props as unknown as Props)} />
    </Guard>
  ))
}

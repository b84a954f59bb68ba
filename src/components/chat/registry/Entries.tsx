import type { ComponentType } from 'react'

type EntriesProps<Props> = Props & { of: readonly ComponentType<Props>[] }

/** Draws everything that is entered for one place, in order. */
export function Entries<Props extends object>({ of: views, ...props }: EntriesProps<Props>) {
  // biome-ignore lint/suspicious/noArrayIndexKey: a registry does not change while the program runs
  return views.map((View, index) => <View key={index} {...(props as unknown as Props)} />)
}

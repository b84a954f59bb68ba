import { type ComponentType, createElement, useEffect, useState } from 'react'
import { isLimitedWebUser } from '../../../store/start.ts'
import type { AppState } from '../../../store/state.ts'

/** Something on the screen that takes what it shows from the store and nothing from its place. */
export type Place = ComponentType

export interface Openable {
  view: Place
  /** It belongs to the owner of this PC; a web user without that right neither sees it nor is offered it. */
  hostOnly?: boolean
}

/**
 * A component whose code is loaded when it is first shown: `later(() => import('./Shelf.tsx'), 'Shelf')`.
 *
 * React's own `lazy` keeps such a component back until 300 ms after the last one that was missing.
 */
export function later<Name extends string>(load: () => Promise<Record<Name, Place>>, name: Name): Place {
  let loaded: Place | null = null
  // biome-ignore lint/correctness/noComponentHookFactories: registries call this once, when they are read
  function Later() {
    const [view, show] = useState(() => loaded)
    useEffect(() => {
      if (view) return
      load().then(
        (module) => {
          loaded = module[name]
          show(() => loaded)
        },
        // Thrown while drawing, it reaches the guard of this place.
        (error) =>
          show(() => {
            throw error
          }),
      )
    }, [view])
    return view && createElement(view)
  }
  return Object.assign(Later, { displayName: name })
}

/**
 * Whether a button, a command or a key that leads to this panel or dialog may be offered:
 *
 *     const web = useAppStore((state) => state.web)
 *     {canOpen(panels.gallery, web) && <IconButton … />}
 */
export const canOpen = (entry: Openable | undefined, web: AppState['web']): entry is Openable =>
  !!entry && !(entry.hostOnly && isLimitedWebUser(web))

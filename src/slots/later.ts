import { type ComponentProps, type ComponentType, createElement, useEffect, useState } from 'react'
import { sleep } from '../../common/time.ts'
import { useAppStore } from '../store/store.ts'

/** Milliseconds. The event stream may notice a break a moment later. */
const NOTICE_TIME = 1000

/**
 * A component whose code is loaded when it is first shown: `later(() => import('./Shelf.tsx'), 'Shelf')`.
 * Until then `placeholder` stands there, with the same props.
 *
 * React's own `lazy` keeps such a component back until 300 ms after the last one that was missing.
 */
export function later<Name extends string, Module extends Record<Name, ComponentType<any>>>(
  load: () => Promise<Module>,
  name: Name,
  placeholder?: ComponentType<ComponentProps<Module[Name]>>,
): ComponentType<ComponentProps<Module[Name]>> & { prepare(): Promise<void> } {
  type Props = ComponentProps<Module[Name]>
  let loaded: ComponentType<Props> | null = null
  const prepare = async () => {
    loaded = (await load())[name]
  }
  // biome-ignore lint/correctness/noComponentHookFactories: registries call this once, when they are read
  function Later(props: Props) {
    const [view, show] = useState(() => loaded)
    useEffect(() => {
      if (view) return
      loadConnected(prepare).then(
        () => show(() => loaded),
        // Thrown while drawing, it reaches the guard of this place.
        (error) =>
          show(() => {
            throw error
          }),
      )
    }, [view])
    const shown = view ?? placeholder
    return shown && createElement(shown, props)
  }
  return Object.assign(Later, { displayName: name, prepare })
}

/**
 * Like `later`, for a view that is typed into at once: it is loaded while nobody does anything, and so stands there
 * before the first letter arrives.
 */
export function early<Name extends string, Module extends Record<Name, ComponentType<any>>>(
  load: () => Promise<Module>,
  name: Name,
): ComponentType<ComponentProps<Module[Name]>> {
  const view = later(load, name)
  globalThis.requestIdleCallback?.(() => void view.prepare().catch(() => {}))
  return view
}

/** A phone loses its connection many times a day: what it failed to load comes when the connection is back. */
export async function loadConnected<Part>(load: () => Promise<Part>): Promise<Part> {
  for (let isThere = false; ; ) {
    try {
      return await load()
    } catch (error) {
      if (isThere) {
        offerReload()
        throw error
      }
    }
    do {
      await sleep(NOTICE_TIME)
      await untilConnected()
      isThere = await programAnswers()
    } while (!isThere)
  }
}

/** A network is announced before it carries anything, and the event stream may not have noticed a break. */
const programAnswers = () =>
  fetch('/', { method: 'HEAD', redirect: 'manual', cache: 'no-store' }).then(
    () => true,
    () => false,
  )

let isReloadOffered = false

/** Most likely the program was updated: a page from before asks for code that is gone. */
function offerReload(): void {
  if (isReloadOffered) return
  isReloadOffered = true
  const action = { label: 'Reload', run: () => location.reload() }
  useAppStore.getState().toast('A part of this window could not be loaded.', 'info', { action })
}

function untilConnected(): Promise<void> {
  const { getState, subscribe } = useAppStore
  return new Promise((done) => {
    const look = () => {
      if (getState().connection !== 'open') return
      stop()
      done()
    }
    const stop = subscribe(look)
    look()
  })
}

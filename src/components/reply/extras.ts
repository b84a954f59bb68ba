/** Typesetting and colouring are half of the page's code: each is loaded with the first text that may need it. */
import { useEffect, useState } from 'react'
import type { PluggableList } from 'unified'
import { loadConnected } from '../../slots/later.ts'

interface Extra {
  /** A text without this sign has nothing for the plugins to do. */
  sign: RegExp
  load(): Promise<PluggableList>
  loaded?: PluggableList
}

export const FORMULAS: Extra = {
  sign: /\$|\\[([]|(```|~~~)\s*math/,
  load: async () => [
    [(await import('./typesetting.ts')).typeset, { strict: false, errorColor: 'currentcolor' }],
  ],
}

export const COLOURS: Extra = {
  sign: /```|~~~| {4}|\t/,
  load: async () => [(await import('./colours.ts')).colours],
}

/** The extra's plugins, or none until they are there: formulas and code then stand as they were written. */
export function useExtra(extra: Extra, text: string): PluggableList {
  const [, redraw] = useState(extra.loaded)
  const isMissing = !extra.loaded && extra.sign.test(text)
  useEffect(() => {
    if (!isMissing) return
    loadConnected(extra.load).then(
      (plugins) => {
        extra.loaded ??= plugins
        redraw(extra.loaded)
      },
      (error) => console.error('A part of the page could not be loaded:', error),
    )
  }, [extra, isMissing])
  return extra.loaded ?? []
}

import { safeJson } from '../../common/json.ts'
import { isRecord } from '../../common/records.ts'
import { atStart, type Patch } from './state.ts'
import { recall, remember } from './storage.ts'

type ByChat<Value> = Record<string, Value>

const SAVE_DELAY = 300

/** What a message box holds, by its chat's id, kept in the page's local storage over a restart. */
interface KeptByChat<Value> {
  load(): ByChat<Value>
  /** Without a value nothing is kept for that chat any more. */
  save(chatId: string, value?: Value): void
}

/** `read` gives undefined for what was stored in an odd form. `take` gets what is stored for a user of the web mode. */
export function keptByChat<Value>(
  key: string,
  read: (stored: unknown) => Value | undefined,
  take: (values: ByChat<Value>) => Patch,
): KeptByChat<Value> {
  /** Two web users may share one browser. */
  let storedAs = key
  /** Changed here and not yet saved. Other windows have values of their own, so nothing else is written. */
  let unsaved: ByChat<Value | undefined> = {}
  let timer: ReturnType<typeof setTimeout> | undefined

  function load(): ByChat<Value> {
    const stored = safeJson<unknown>(recall(storedAs))
    if (!isRecord(stored)) return {}
    const values = Object.entries(stored).map(([id, value]) => [id, read(value)])
    return Object.fromEntries(values.filter(([, value]) => value !== undefined))
  }

  function saveAll(): void {
    clearTimeout(timer)
    timer = undefined
    if (!Object.keys(unsaved).length) return
    // An undefined value leaves no entry.
    remember(storedAs, JSON.stringify({ ...load(), ...unsaved }))
    unsaved = {}
  }

  atStart({
    take({ web }, { ready }) {
      if (ready || !web) return {}
      storedAs = `${key}:${web.user}`
      return take(load())
    },
  })
  globalThis.addEventListener?.('pagehide', saveAll)

  return {
    load,
    save(chatId, value) {
      unsaved[chatId] = value
      timer ??= setTimeout(saveAll, SAVE_DELAY)
    },
  }
}

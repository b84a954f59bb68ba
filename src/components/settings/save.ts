import type { Settings } from '../../../common/settings.ts'
import { useAppStore } from '../../store/store.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** Nested records are stored whole, so a change of one field gives the record with that field replaced. */
export type SettingsChange = Partial<Settings> | ((settings: Settings) => Partial<Settings>)

interface Save {
  change: SettingsChange
  done: PromiseWithResolvers<boolean>
}

const waiting = new Map<unknown, Save>()
let isSaving = false

/**
 * Saves a change, and gives whether that succeeded; a failure is told in a toast. Changes go out one after
 * another, each made from the settings that the one before has left, so that none undoes another. A newer
 * change of the same `subject` takes the place of one that still waits.
 */
export function changeSettings(change: SettingsChange, subject: unknown = change): Promise<boolean> {
  const save = waiting.get(subject) ?? { change, done: Promise.withResolvers<boolean>() }
  save.change = change
  waiting.set(subject, save)
  if (!isSaving) void saveAll()
  return save.done.promise
}

async function saveAll(): Promise<void> {
  isSaving = true
  // The loop also reaches what is added while it runs.
  for (const [subject, { change, done }] of waiting) {
    waiting.delete(subject)
    const { settings, saveSettings } = useAppStore.getState()
    done.resolve(await toastFailure(saveSettings(typeof change === 'function' ? change(settings!) : change)))
  }
  isSaving = false
}

/*
 * Checks that the session bus is still found when the event loop stands still while the connection
 * is being made.
 */
import dbus from 'dbus-native'
import { expect, test, vi } from 'vitest'
import { sessionBus } from '../../shell/desktop/linux/bus.ts'
import { startBus } from './panel.ts'

test('the bus is found although the start holds this process for longer than the bus may take', async () => {
  using _ = await startBus()
  const { createClient } = dbus
  vi.spyOn(dbus, 'createClient').mockImplementation((options) => {
    // Nothing notifies this zeroed cell, so the thread blocks for all 3.2 seconds, after
    // `createClient` has returned.
    queueMicrotask(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3200))
    return createClient(options)
  })
  expect(await sessionBus()).not.toBeNull()
})

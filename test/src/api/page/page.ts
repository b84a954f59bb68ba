import * as client from '../../../../src/api/client.ts'
import * as launch from '../../../../src/api/launch.ts'
import { useAppStore } from '../../../../src/store/store.ts'

export const parts = { ...client, ...launch, store: useAppStore, started: false }
Object.assign(window, { parts })

useAppStore.getState().connect()
await useAppStore.getState().init()
parts.started = true

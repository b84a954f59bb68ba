import { AsyncLocalStorage } from 'node:async_hooks'

const background = new AsyncLocalStorage<boolean>()

/**
 * Runs work that nobody sits and waits for, such as an agent's. Wherever there is a line (the readers, the
 * web, the models), what it asks for stands behind what the person asks for.
 */
export const inBackground = <T>(work: () => T): T => background.run(true, work)

/** For what the person has sent and background work sets going, such as a message that waited. */
export const forPerson = <T>(work: () => T): T => background.run(false, work)

/** Whether the calling code works for the person at the screen, and so goes first. */
export const isUrgent = (): boolean => !background.getStore()

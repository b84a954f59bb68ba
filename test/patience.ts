/**
 * How long a test waits for something, in milliseconds. Tests wait for what happens, never for the time
 * itself: only a hang takes so long, even on a slow machine.
 */
export const PATIENCE = 60_000

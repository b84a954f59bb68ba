import type { App } from '../../common/app.ts'

/** Asks every service again and tells the open interfaces which of them answer now. */
export async function announceStatus(app: App): Promise<void> {
  try {
    app.events.emit('status', await app.status())
  } catch (error) {
    console.error('The services could not be asked for their status:', error)
  }
}

import { explainError, type RecoveryCard } from '../recovery.ts'

const TO_SETTINGS = { label: 'Open Media settings', action: 'open-media' } as const

/** The card of a photo or video that was not made. No account has a part in that, whatever the reason. */
export const explainMediaFailure = (message: string): RecoveryCard => ({
  ...explainError({ message, tool: 'make_media', context: { workSaved: false } }),
  deepLink: TO_SETTINGS,
})

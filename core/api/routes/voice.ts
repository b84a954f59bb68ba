import type { App } from '../../../common/app.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import { dictate, dictateSegment } from '../../voice/dictation.ts'
import { deleteVoiceProfile, setVoiceCollect, voiceProfile } from '../../voice/profile.ts'
import { wakeWhisper } from '../../voice/speech-server.ts'
import type { Routes } from '../route.ts'

const wav = is.orNull(is.text)

export function registerVoiceRoutes({ host }: Routes, app: App): void {
  host('POST', '/api/dictate', { wav16: wav, wav24: wav, seconds: is.plain }, ({ body }) =>
    dictate(app, body),
  )
  host('POST', '/api/dictate/prepare', {}, () => wakeWhisper())
  host('POST', '/api/dictate/segment', { wav16: wav, seq: is.plain }, ({ body }) =>
    dictateSegment(body).catch((error) => {
      throw error instanceof StatusError ? error : new StatusError(400, "Speech to text didn't start")
    }),
  )

  host('GET', '/api/voice-profile', () => voiceProfile(app))
  host('POST', '/api/voice-profile', { collect: is.plain }, ({ body }) => setVoiceCollect(app, body.collect))
  host('POST', '/api/voice-profile/delete', {}, () => deleteVoiceProfile(app))
}

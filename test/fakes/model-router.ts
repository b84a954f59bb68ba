import { sha256base64url } from '../../core/system/hash.ts'
import { type FakeServer, sendJson } from './http-server.ts'

/** Adds the routes by which the model router signs people in and reports on their keys. */
export function playRouter(server: FakeServer) {
  const state = {
    /** What the sign-in page was told; the browser would carry it there. */
    challenge: '',
    code: 'good-code',
    key: 'new-key',
    report: { label: 'Test key', usage: 1.5, limit: null, is_free_tier: true } as Record<string, unknown>,
  }
  server.on('POST /auth/keys', ({ body }, res) => {
    const proven = sha256base64url(body.code_verifier) === state.challenge
    if (body.code === state.code && proven) return { key: state.key }
    sendJson(res, 403, { error: { message: 'Invalid code or verifier' } })
  })
  server.on('GET /key', ({ headers }, res) => {
    if (headers.authorization === `Bearer ${state.key}`) return { data: state.report }
    sendJson(res, 401, { error: { message: 'No such key' } })
  })
  return state
}

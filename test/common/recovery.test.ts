import { describe, expect, it, vi } from 'vitest'
import {
  claimIdempotencyKey,
  explainError,
  explainForPart,
  type Failure,
  makeIdempotencyKey,
  redactText,
  retryDelayMs,
} from '../../common/recovery.ts'
import { worked } from '../work.ts'

describe('a recovery card', () => {
  it.each<[why: string, failure: string | Failure, expected: object]>([
    [
      'a check that only a person can pass, even after a denial',
      'Denied by the user: solve the CAPTCHA',
      { headline: 'We need you for this step', kind: 'needs-you', workSafe: 'saved' },
    ],
    [
      'the person said no',
      { message: 'The user denied this action. Do not retry it', tool: 'write_file' },
      { headline: 'You said no to this step', kind: 'permanent', retryAction: { type: 'retry-tool' } },
    ],
    [
      'the system said no, which is not the person',
      { message: 'EACCES: permission denied, open notes.txt', tool: 'write_file' },
      { headline: 'Retry needs your OK first', workSafe: 'unknown', countdownMs: 0 },
    ],
    [
      'a stop in the middle of a change, which a retry may do twice',
      { message: 'Stopped by the user.', tool: 'odd__send_mail', risk: 'remote' },
      { headline: 'Retry needs your OK first', retryText: expect.stringContaining('look how far it came') },
    ],
    [
      'the link of this PC is gone',
      'This PC was unlinked.',
      { headline: 'This PC link has expired', deepLink: { action: 'open-weblink' } },
    ],
    ['its token has expired', 'PC: device token refused', { headline: 'This PC link has expired' }],
    [
      'a model refused its key',
      { message: 'Invalid token', status: 401, provider: 'openrouter' },
      { headline: 'This step could not finish', deepLink: { action: 'open-accounts' } },
    ],
    ['a service refused its key', 'GitHub: Bad credentials', { deepLink: { action: 'open-accounts' } }],
    [
      'a model on this PC failed, which has no account',
      { message: 'Too many tokens', provider: 'local' },
      { headline: 'This step could not finish', deepLink: null },
    ],
    [
      'a login is missing',
      { message: 'Nothing in the vault for this site', tool: 'browser_fill_secret' },
      { headline: 'A saved login is missing', deepLink: { action: 'open-vault' } },
    ],
    [
      'a file is missing in a folder that is named Vault',
      { message: 'ENOENT: C:\\Vault\\secret.txt not found', tool: 'read_file' },
      { headline: 'This step could not finish', safeToRetry: true, deepLink: null },
    ],
    [
      'the media PC',
      'The media runner does not answer',
      { headline: 'The media PC is off', retryAction: { type: 'retry-media' } },
    ],
    [
      'a change that timed out',
      { message: 'timed out', tool: { name: 'write_file' } },
      { kind: 'unsafe-to-retry', plain: expect.stringContaining('did not finish cleanly') },
    ],
    [
      'too many requests',
      { message: 'Rate limit exceeded', status: '429', provider: 'openrouter' },
      {
        headline: 'Rate limited',
        kind: 'transient',
        safeToRetry: true,
        redacted: '[openrouter] status 429 Rate limit exceeded',
        countdownMs: 2000,
        attempt: 1,
        attempts: 5,
      },
    ],
    [
      'a free allowance that is used up, in the words that say what to do',
      { message: 'Rate limit exceeded: free-models-per-day. Add 10 credits to go on', status: 429 },
      {
        headline: 'Rate limited',
        plain: expect.stringContaining('Add 10 credits'),
        countdownMs: 0,
        deepLink: { action: 'open-accounts' },
      },
    ],
    [
      'a request that is too long, which no account mends',
      {
        message: "This endpoint's maximum context length is 128000 tokens.",
        status: 400,
        provider: 'openrouter',
      },
      { kind: 'permanent', headline: 'Too long for this model', deepLink: null },
    ],
    [
      'a server that ended while it answered',
      { message: 'local stream failed: Invalid EOF state', provider: 'local' },
      { kind: 'transient', headline: 'The answer broke off' },
    ],
    [
      'memory that no waiting makes larger',
      {
        message: 'local error 500: model requires more system memory (8.6 GiB) than is available (3.0 GiB)',
        provider: 'local',
      },
      {
        kind: 'permanent',
        headline: 'Too little memory for this model',
        plain: expect.stringContaining('8.6 GiB'),
      },
    ],
    ['a text that only mentions the status', 'HTTP 429', { headline: 'Temporarily unavailable' }],
    [
      'the third attempt, told by the context',
      { message: 'overloaded', context: { attempt: 3, workSaved: false } },
      { retryAfterMs: 8000, attempt: 3, workSafe: 'not-saved' },
    ],
    ['a wait that the service asked for', { status: 503, retryAfter: 5000 }, { countdownMs: 5000 }],
    [
      'a click that failed for no known reason',
      { message: 'No such element', tool: 'browser_click' },
      { kind: 'permanent', safeToRetry: false, retryAction: { type: 'retry-tool' } },
    ],
    [
      'nothing is known',
      {},
      {
        plain: 'Something failed.',
        risk: 'read',
        status: null,
        provider: null,
        tool: null,
        safeToRetry: true,
      },
    ],
    ['fields of any type', { message: { toString: 1 }, tool: [], attempt: 'x', context: 5 }, { attempt: 1 }],
  ])('explains: %s', (_, failure, expected) => {
    expect(explainError(failure)).toMatchObject(expected)
  })

  it.each([
    ['Could not reach openrouter: getaddrinfo ENOTFOUND openrouter.ai', 'Temporarily unavailable'],
    ['Error: connect ECONNREFUSED 127.0.0.1:9. Nothing listens at this address', 'Temporarily unavailable'],
    ['{"error":"Rate limit","docs":"https://a.example/limits"}', 'Temporarily unavailable'],
    ["Error: ENOENT: no such file or directory, stat '/media/usb/office.docx'", 'This step could not finish'],
    [
      "Error: ENOENT: no such file or directory, stat '/home/me/My network plan'",
      'This step could not finish',
    ],
    ['Error: network.txt is not a regular file', 'This step could not finish'],
    ['Error: /srv/captcha is a folder; use list_directory.', 'This step could not finish'],
    ['You asked for 34290 tokens', 'This step could not finish'],
    ['Brennic AI was closed before this answer was finished.', 'This answer was interrupted'],
    ['The media machine is offline', 'The media PC is off'],
    ['The media PC refused the job.', 'This step could not finish'],
  ])('judges by what went wrong, not by names: %s', (text, headline) => {
    expect(explainError(text).headline).toBe(headline)
  })

  it('keeps the words that say how to start a local server', () => {
    const plain =
      'The local model server (Near, http://127.0.0.1:9/v1) is not answering. Use "Start local AI".'
    expect(explainError(plain)).toMatchObject({ headline: 'Temporarily unavailable', plain, deepLink: null })
  })

  it('is made for failed and denied steps only, and never twice', () => {
    const recovery = explainError('stored')
    expect(explainForPart({ status: 'error', result: 'x', meta: { recovery } })).toBe(recovery)
    expect(explainForPart({ status: 'done', result: 'It timed out.' })).toBeNull()
    expect(explainForPart({ status: 'running' })).toBeNull()
    expect(explainForPart({ status: 'denied' })).toMatchObject({ plain: 'Something failed.' })
  })

  it('has one key for one step, and another for the next', () => {
    const key = (failure: Failure) => explainError({ message: 'timeout', ...failure }).idempotencyKey
    const context = { agentId: 'a' }
    expect(key({ context })).toBe(key({ context }))
    expect(key({ context })).not.toBe(key({ context: { agentId: 'b' } }))
    expect(key({ idempotencyKey: 'abc' })).toBe('idem-7aigaz-3')
    expect(makeIdempotencyKey('')).toBe('idem-ztntfp-0')
    expect(makeIdempotencyKey('é')).not.toBe(makeIdempotencyKey('Ĩ'))
  })
})

it('a key runs once in ten minutes', () => {
  vi.useFakeTimers()
  const seen = new Map<string, number>()
  expect(claimIdempotencyKey('k', seen)).toBe(true)
  vi.advanceTimersByTime(600_000)
  expect(claimIdempotencyKey('k', seen)).toBe(false)
  vi.advanceTimersByTime(1)
  expect(claimIdempotencyKey('k', seen)).toBe(true)
  vi.useRealTimers()
})

it('waits double each time, unless the service says how long', () => {
  expect([0, 1, 2, 5, 6, 50].map((attempt) => retryDelayMs(attempt))).toEqual([
    2000, 4000, 8000, 64_000, 90_000, 90_000,
  ])
  expect(retryDelayMs(3, 500_000)).toBe(120_000)
})

describe('secrets in a text', () => {
  const jwt = ['eyJhbGciOi', 'eyJzdWIiOi', 'c2lnbmF0dXJl'].join('.')
  it.each([
    ['a pair', 'failed: token=abc, rest', 'failed: token=[redacted], rest'],
    ['a password that is a word', 'password: sonnenblume is wrong', 'password: [redacted] is wrong'],
    ['a field of JSON', '{"api_key": "a \\" b", "n": 1}', '{"api_key": "[redacted]", "n": 1}'],
    ['a header', 'Authorization: Bearer abc.def rest', 'Authorization: Bearer [redacted] rest'],
    [
      'a header of the plain kind',
      'authorization: Basic dXNlcjpw rest',
      'authorization: Basic [redacted] rest',
    ],
    ['a credential alone', 'sent Bearer abc.def-1 rest', 'sent Bearer [redacted] rest'],
    ['a key of the model router', `no sk-or-${'v1-0123456789'} here`, 'no [redacted] here'],
    ['a key of the code host', `no ghp_${'0123456789'} here`, 'no [redacted] here'],
    ['a signed token', `no ${jwt} here`, 'no [redacted] here'],
    ['a long word', `${'a'.repeat(39)} ${'b'.repeat(40)}`, `${'a'.repeat(39)} [redacted]`],
    [
      'no name of a model',
      "model 'Meta-Llama-3-8B-Instruct-abliterated-v2-Q5_K_M' could not be loaded",
      "model 'Meta-Llama-3-8B-Instruct-abliterated-v2-Q5_K_M' could not be loaded",
    ],
    ['a random word', 'no bG9-2Zy4_8sK1x-Qe7Rt_0pLw3-Vh5Nn8_aZ2cD9fG here', 'no [redacted] here'],
    ['nothing secret', 'passwordless: no, 512 tokens: fine', 'passwordless: no, 512 tokens: fine'],
    ['nothing at all', undefined, ''],
  ])('hides %s', (_, text, expected) => {
    expect(redactText(text)).toBe(expected)
  })
})

it('many beginnings of a token take no long time, and a whole one is hidden', () => {
  const started = worked()
  redactText('eyJ-'.repeat(100_000))
  expect(worked() - started).toBeLessThan(2000)
  expect(redactText('eyJa.b.c and id-eyJa.b.c, not keyJa.b.c')).toBe(
    '[redacted] and [redacted], not keyJa.b.c',
  )
})

import { statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Crypt } from '../../../core/bridge.ts'
import { loadSecrets } from '../../../core/store/secrets.ts'
import { Store } from '../../../core/store/store.ts'
import { dataFolder, readBack } from './folder.ts'

/** A secure storage that only opens what it has locked itself. */
const keyring = (key: string): Crypt => ({
  encrypt: (text) => btoa(key + text),
  decrypt: (text) => {
    if (!atob(text).startsWith(key)) throw new Error('wrong key')
    return atob(text).slice(key.length)
  },
})

test('secrets are encrypted, come back, and can be removed', () => {
  const dir = dataFolder({ 'secrets.json': { githubToken: { plain: 'from a start without keyring' } } })
  const store = new Store(dir, keyring('a'))
  store.setSecret('serverKey:mine', 'key')
  store.setSecret('mcp:wiki:tokens', { access: 'token' })
  store.setSecret('braveKey', 'key')
  store.setSecret('braveKey', '')
  expect(readBack(dir, 'secrets.json')).toEqual({
    githubToken: { enc: expect.any(String) },
    'serverKey:mine': { enc: expect.any(String) },
    'mcp:wiki:tokens': { enc: expect.any(String) },
  })

  const again = new Store(dir, keyring('a'))
  expect(again.getSecretJson('mcp:wiki:tokens')).toEqual({ access: 'token' })
  expect(again.getSecretJson('serverKey:mine')).toBeUndefined()
  expect(again.getSecret('braveKey')).toBe('')
  expect(again.secretsPresent()).toEqual({
    openrouterKey: false,
    cloudflareToken: false,
    githubToken: true,
    braveKey: false,
    hermesKey: false,
    'serverKey:mine': true,
  })
})

test('without secure storage nothing saved is lost, and the link token stays off the disk', () => {
  const dir = dataFolder()
  const before = new Store(dir, keyring('a'))
  for (const slot of ['openrouterKey', 'githubToken', 'webLinkToken']) before.setSecret(slot, slot)
  const encrypted = readBack(dir, 'secrets.json')

  const locked = new Store(dir)
  expect(locked.getSecret('openrouterKey')).toBe('')
  locked.setSecret('braveKey', 'brave')
  locked.setSecret('githubToken', 'new')
  expect(readBack(dir, 'secrets.json')).toEqual({
    ...encrypted,
    githubToken: { plain: 'new' },
    braveKey: { plain: 'brave' },
  })
  if (process.platform !== 'win32') expect(statSync(join(dir, 'secrets.json')).mode & 0o777).toBe(0o600)
  locked.setSecret('webLinkToken', 'secret')
  expect(locked.getSecret('webLinkToken')).toBe('secret')
  expect(readBack(dir, 'secrets.json')).not.toHaveProperty('webLinkToken')
  expect(new Store(dir, keyring('a')).getSecret('openrouterKey')).toBe('openrouterKey')
})

test('a key of our own that is made behind a locked keyring gives way to the old one', () => {
  const dir = dataFolder()
  const keyOf = (crypt?: Crypt) => new Store(dir, crypt).ownSecret('mediaApiToken', () => crypto.randomUUID())
  const paired = keyOf(keyring('a'))
  const standIn = keyOf()
  expect(standIn).not.toBe(paired)
  expect(keyOf()).toBe(standIn)
  expect(keyOf(keyring('a'))).toBe(paired)
  // With a new keyring the old one is lost, and the stand-in stays.
  expect(keyOf(keyring('b'))).toBe(standIn)
})

test('what the secure storage cannot decrypt is given up on Windows only', () => {
  const entry = { enc: keyring('old').encrypt('lost') }
  for (const [crypt, onWindows, kept] of [
    [keyring('new'), true, false],
    [undefined, true, true],
    [keyring('new'), false, true],
  ] as const) {
    const store = new Store(dataFolder(), crypt)
    const file = dataFolder({ 'secrets.json': { braveKey: entry, hermesKey: entry } })
    store.dir = file
    loadSecrets(store, onWindows)
    expect([...store.lostSecrets], 'the program makes the other one anew').toEqual(['braveKey'])
    store.setSecret('hermesKey', 'x')
    expect('braveKey' in readBack(file, 'secrets.json')).toBe(kept)
  }
})

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { freeAddress, GATEWAY } from '../../fakes/hermes.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { modelApp } from './model-app.ts'

test('the gateway is configured once, started, watched and stopped', async () => {
  fakeProgram('hermes', GATEWAY)
  const baseUrl = await freeAddress()
  await using it = await modelApp({ hermes: { baseUrl, model: 'hermes-agent' } })
  const { store } = it.app
  const hermes = it.app.hermes!
  hermes.checkEvery = 20
  expect(hermes.installed()).toBe(true)

  store.setSecret('openrouterKey', '')
  await expect(hermes.start()).rejects.toThrow('Sign in with OpenRouter first')
  expect(hermes.log).toEqual([])
  store.setSecret('openrouterKey', 'router-key')

  const start = hermes.start()
  await expect.poll(() => hermes.starting).toBe(true)
  expect(await hermes.start()).toEqual({ starting: true })
  expect(await start).toEqual({ running: true })
  expect(await hermes.start()).toEqual({ running: true })
  expect(hermes.log).toEqual([
    'config set model.default stealth/crouton-alpha: set model.default=stealth/crouton-alpha',
    'config set model.provider openrouter: set model.provider=openrouter',
    `listening on ${new URL(baseUrl).port}`,
  ])
  expect(hermes.key()).toMatch(/^[\w-]{32}$/)
  expect(store.settings.hermes.configured).toBe(true)
  expect(it.events.map((event) => event.type)).toContain('settings')
  expect(readFileSync(join(it.dir, 'hermes-gateway.log'), 'utf8')).toContain('listening on')

  hermes.stop()
  await expect.poll(() => hermes.proc).toBeNull()
  expect(await hermes.health()).toBe(false)
  expect(hermes.log.at(-1)).toMatch(/^gateway exited/)
})

test('a stop while it is being configured keeps it from starting', async () => {
  fakeProgram('hermes', GATEWAY)
  await using it = await modelApp({ hermes: { baseUrl: await freeAddress(), model: 'hermes-agent' } })
  const hermes = it.app.hermes!
  const start = hermes.start()
  await expect.poll(() => hermes.starting).toBe(true)
  hermes.stop()
  await expect(start).rejects.toThrow('Hermes was stopped before it was up.')
  expect(hermes.proc).toBeNull()
})

test('a gateway that gives up says its last words', async () => {
  fakeProgram('hermes', GATEWAY)
  await using it = await modelApp({
    hermes: { baseUrl: await freeAddress(), model: 'hermes-agent', configured: true },
  })
  it.app.store.setSecret('openrouterKey', 'bad-key')
  it.app.hermes!.checkEvery = 20
  await expect(it.app.hermes!.start()).rejects.toThrow(
    'Hermes gateway did not come up. Last log lines:\nstarting\nthe key was refused\ngateway exited (3)',
  )
})

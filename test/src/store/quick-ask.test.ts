import { expect, test } from 'vitest'
import { DEFAULT_MODEL, FREE_FALLBACKS } from '../../../common/models/default-model.ts'
import type { AppState } from '../../../src/store/state.ts'
import { playRouter } from '../../fakes/model-router.ts'
import { describeModel } from '../../fakes/model-server.ts'
import { start } from '../../start.ts'
import { openPage } from '../page.ts'

test.each<[string, (state: AppState) => unknown]>([
  ['quickask', (state) => state.loadQuickAsk()],
  ['inline', (state) => state.openInline({ text: 'heron', mayBePassword: false })],
])('%s names the model that answers, also after a key was saved', async (name, open) => {
  await using bench = await start({ signedIn: false })
  playRouter(bench.model).key = 'test-key'
  using page = await openPage(bench, { query: `?t=${bench.token}&${name}=1` })
  const { quickModel } = await import('../../../src/store/model-reach.ts')
  await page.until((state) => quickModel(state).provider === 'local')
  await bench.put('/api/secrets', { openrouterKey: 'test-key' })
  open(page.state)
  await page.until((state) => quickModel(state).provider === 'openrouter')
})

test('once the router has withdrawn the default model, the one that is asked in its place is named', async () => {
  await using bench = await start()
  playRouter(bench.model).key = 'test-key'
  for (const offered of [FREE_FALLBACKS, FREE_FALLBACKS.slice(1), []]) {
    const list = [...offered, 'some/other'].map((id) => describeModel(id, id))
    bench.model.on('GET /models', () => ({ data: list }))
    await bench.app.models.listOpenRouter(true)
    using page = await openPage(bench, { query: `?t=${bench.token}&quickask=1` })
    const { quickModel } = await import('../../../src/store/model-reach.ts')
    await page.until((state) => !!state.status && state.models.openrouter.length === list.length)
    expect(quickModel(page.state)).toEqual(await bench.app.models.resolve(DEFAULT_MODEL))
  }
})

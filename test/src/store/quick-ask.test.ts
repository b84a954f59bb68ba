import { test } from 'vitest'
import { playRouter } from '../../fakes/model-router.ts'
import { start } from '../../start.ts'
import { openPage } from '../page.ts'

test('Quick Ask names the model that answers, also when a key was saved since its last opening', async () => {
  await using bench = await start({ signedIn: false })
  playRouter(bench.model).key = 'test-key'
  using page = await openPage(bench, { query: `?t=${bench.token}&quickask=1` })
  const { quickModel } = await import('../../../src/store/model-reach.ts')
  await page.until((state) => quickModel(state).provider === 'local')
  await bench.put('/api/secrets', { openrouterKey: 'test-key' })
  await page.state.loadQuickAsk()
  await page.until((state) => quickModel(state).provider === 'openrouter')
})

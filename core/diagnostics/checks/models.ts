import { errorText } from '../../../common/errors.ts'
import { DEFAULT_AGENT_MODEL, DEFAULT_MODEL } from '../../../common/models/default-model.ts'
import { countNoun } from '../../../common/text.ts'
import { type CheckContext, fail, lockedAway, type Outcome, pass, skip, warn } from '../check.ts'

const PING_TOKENS = 16
const NAMED_MODELS = 3

export async function checkOpenRouter({ app, routerModels }: CheckContext): Promise<Outcome> {
  const { key, shared } = app.models.orKey()
  if (!key) {
    return (
      lockedAway(app, 'OpenRouter', 'openrouterKey') ??
      warn(
        'OpenRouter is not connected: no key saved.',
        'Open Accounts and choose "Sign in with OpenRouter", or paste a key.',
      )
    )
  }
  // The list is public, and answers any key. The last report on the key may be minutes old.
  const { openrouter } = shared ? app.host! : app
  openrouter.keyInfo = null
  const models = (await openrouter.info()).error ?? (await routerModels().catch(errorText))
  if (typeof models === 'string') {
    return warn(
      `OpenRouter answered with an error: ${models}`,
      'Open Accounts and check the OpenRouter sign-in.',
    )
  }
  if (!models.length) {
    return warn(
      'OpenRouter is connected but the model list came back empty.',
      'Open Models and refresh the list, or sign in to OpenRouter again.',
      'models',
    )
  }
  return pass(
    `${shared ? 'Using the shared key (free models only)' : 'Connected'}. ${models.length} models listed.`,
  )
}

export async function checkModelList({ routerModels }: CheckContext): Promise<Outcome> {
  const models = await routerModels().catch(() => [])
  if (!models.length) {
    return warn(
      'No models were listed.',
      'Open Models and use Refresh, or check the OpenRouter sign-in under Accounts.',
    )
  }
  const hasDefault = models.some(({ id }) => id === DEFAULT_AGENT_MODEL)
  return pass(`${models.length} models listed${hasDefault ? ', including Divazud Adevo' : ''}.`)
}

export async function checkModelPing({
  app,
  owner,
  includeModelPing,
  signal,
}: CheckContext): Promise<Outcome> {
  if (!includeModelPing) {
    return skip(
      'Off: no test message was sent, so nothing was spent.',
      'Tick "Send a tiny test message" and run again to try one Crouton reply.',
    )
  }
  try {
    // A stand-in would answer for the model, and more attempts would use up the time and hide the reason.
    const reply = await app.models.quick(DEFAULT_MODEL, 'Reply with just: ok', {
      exact: true,
      once: true,
      maxTokens: PING_TOKENS,
      signal,
      meta: { owner },
    })
    return reply
      ? pass('Divazud Adevo answered a tiny test message.')
      : warn('Divazud Adevo answered with nothing.', 'Open Models and try Divazud Adevo in a chat.')
  } catch (error) {
    return fail(
      `Divazud Adevo did not answer: ${errorText(error)}`,
      'Open Accounts and check the OpenRouter sign-in, then try again.',
      'accounts',
    )
  }
}

export async function checkLocalModels({ app }: CheckContext): Promise<Outcome> {
  const ids = (await app.models.listLocal()).map(({ id }) => id)
  if (!ids.length) {
    return fail(
      'No local model server answered.',
      'Open Models and use "Start local AI", or start the Zoziv service / router on this PC.',
    )
  }
  const named = ids.length > NAMED_MODELS ? [...ids.slice(0, NAMED_MODELS), '…'] : ids
  return pass(`${countNoun(ids.length, 'local model')}: ${named.join(', ')}.`)
}

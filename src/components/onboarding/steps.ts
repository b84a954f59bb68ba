import { useAppStore } from '../../store/store.ts'
import { putDraft } from '../widgets/put-draft.ts'
import type { StepId } from './progress.ts'

/** What the steps say, and what their buttons do. */

interface Step {
  label: string
  buttons: { text: string; name?: string; isInviting?: true; run(chatId: string | null): unknown }[]
}

const SWARM =
  'Spawn three agents: one to check my GitHub repos for open issues, one to list my Cloudflare zones and tunnels, and one to check disk space and GPU use on this PC. Then combine their reports.'
/** Needs no account and no PC: a new member has linked neither. */
const WEB_SWARM =
  "Spawn three agents to search the web: one for this week's most important technology news, one for a good book that has just come out, and one for a quick dinner that suits the season. Then combine their reports."

const suggest = (text: string) => (chatId: string | null) => putDraft(chatId, text)
const openAccounts = (settingsSection: string) => () =>
  useAppStore.getState().setUi({ settings: true, settingsTab: 'accounts', settingsSection })

/** What is being written stays, and gets the text behind it when that could not be sent. */
const runSwarm = (text: string) => async (chatId: string | null) => {
  const { sendToChat, setExternalDraft } = useAppStore.getState()
  await sendToChat(chatId, text, [], { toolsOn: true }).catch(() => setExternalDraft(text))
}

export const STEPS: Record<StepId, Step> = {
  'first-chat': {
    label: 'Send a first chat',
    buttons: [
      {
        text: 'Send a first chat',
        isInviting: true,
        run: suggest('Say hello and tell me what you can do on this PC'),
      },
    ],
  },
  openrouter: {
    label: 'Connect OpenRouter for free agents',
    buttons: [{ text: 'Connect OpenRouter', isInviting: true, run: openAccounts('OpenRouter') }],
  },
  'web-research': {
    label: 'Try web research',
    buttons: [
      {
        text: 'Try web research',
        run: suggest(
          'Search the web for the latest news about OpenRouter stealth models and summarize it with sources.',
        ),
      },
    ],
  },
  'mini-swarm': {
    label: 'Run a first 3-agent mini-swarm',
    buttons: [{ text: 'Run 3 agents', run: runSwarm(SWARM) }],
  },
  'media-link': {
    label: 'Optional: Make media or Link this PC',
    buttons: [
      { text: 'Make media', run: suggest('Make a photo of a red bicycle against a brick wall') },
      { text: 'Link this PC', run: openAccounts('Brennic AI web') },
    ],
  },
}

/** A member of an organisation has neither media nor this PC. */
export const MEMBER_STEPS: Record<StepId, Step> = {
  ...STEPS,
  'first-chat': {
    ...STEPS['first-chat'],
    buttons: [
      {
        text: 'Send a first chat',
        isInviting: true,
        run: suggest('Say hello and tell me what you can do for me'),
      },
    ],
  },
  'mini-swarm': {
    ...STEPS['mini-swarm'],
    buttons: [{ text: 'Run 3 agents', run: runSwarm(WEB_SWARM) }],
  },
  'media-link': {
    label: 'Optional: Connect Cloudflare or GitHub',
    buttons: [
      { text: 'Cloudflare / GitHub', name: 'Connect Cloudflare or GitHub', run: openAccounts('GitHub') },
    ],
  },
}

import type { Chat } from '../../../common/chats/chats.ts'
import { sum } from '../../../common/numbers.ts'
import { currentOnboarding } from '../../store/settings.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import type { AppState } from '../../store/state.ts'

/** Only dates are stored. The ticks follow the state as it is now, so none can go stale. */

type Known = Pick<AppState, 'chats' | 'chat' | 'agents' | 'status' | 'mediaJobs' | 'web' | 'settings'>

const WEB_TOOLS = ['web_search', 'web_fetch', 'web_screenshot']
/** Whoever has asked more has found their way, with or without the web. */
const FEW_QUESTIONS = 3
const MINI_SWARM = 3

const hasWebToolUse = (chat: Chat | null) =>
  !!chat?.messages.some(
    (message) =>
      message.role === 'assistant' &&
      message.parts.some((part) => part.type === 'tool' && WEB_TOOLS.includes(part.name)),
  )

/** Every second message is an answer. What the program asks by itself, such as titles, is nobody's question. */
const hasFoundTheirWay = ({ chats }: Known) =>
  chats.length > FEW_QUESTIONS || sum(chats.map(({ count }) => count)) / 2 > FEW_QUESTIONS

/** They have researched and made media, also when nothing is left to show it. */
const hasFinishedBefore = (state: Known) => !!currentOnboarding(state).completedAt

/** The list of jobs forgets them within the hour, so this is written down. */
export const hasNewMedia = (state: Known): boolean =>
  !currentOnboarding(state).mediaAt && state.mediaJobs.jobs.some(({ status }) => status === 'done')

const IS_DONE = {
  'first-chat': ({ chats }: Known) => chats.length > 0,
  openrouter: ({ status }: Known) => status?.openrouter.connected,
  'web-research': (state: Known) =>
    hasFinishedBefore(state) || hasFoundTheirWay(state) || hasWebToolUse(state.chat),
  'mini-swarm': ({ agents }: Known) => agents.size >= MINI_SWARM,
  'media-link': (state: Known) =>
    isLimitedWebUser(state.web)
      ? state.status?.github.connected || state.status?.cloudflare.connected
      : state.settings?.web?.link?.enabled ||
        currentOnboarding(state).mediaAt ||
        hasNewMedia(state) ||
        hasFinishedBefore(state),
}

export type StepId = keyof typeof IS_DONE
export const ONBOARDING_STEPS = Object.keys(IS_DONE) as StepId[]

export type Progress = Record<StepId, boolean> & { doneCount: number; complete: boolean; show: boolean }

/** Gives a flat record, which a selector can compare. */
export function computeOnboarding(state: Known): Progress {
  const done = Object.fromEntries(ONBOARDING_STEPS.map((id) => [id, !!IS_DONE[id](state)]))
  const doneCount = Object.values(done).filter(Boolean).length
  const complete = doneCount === ONBOARDING_STEPS.length
  const { dismissedAt, completedAt } = currentOnboarding(state)
  // Until the services have answered, a finished checklist would flash up at every start.
  const isUnsure = !!completedAt && !state.status
  const show = !complete && !dismissedAt && !isUnsure
  return { ...(done as Record<StepId, boolean>), doneCount, complete, show }
}

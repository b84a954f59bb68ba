import { Brain, ListChecks } from 'lucide-react'
import { useState } from 'react'
import { excerpt } from '../../../common/text.ts'
import { useUiText } from '../../i18n/language.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'
import { formatDuration } from '../widgets/format.ts'
import { FaultNote, Guard } from '../widgets/Guard.tsx'
import { useNow } from '../widgets/hooks.ts'
import { Spinner } from '../widgets/marks.tsx'
import { ActivityStep } from './ActivityStep.tsx'
import { AgentsLink } from './AgentsLink.tsx'
import { ApprovalAnswers } from './ApprovalAnswers.tsx'
import { type ActivityItem, activityOf, activityText } from './activity.ts'
import './activity.css'

interface ActivityGroupProps {
  /** One run of consecutive steps and thoughts, in the order of the message. */
  items: ActivityItem[]
  /** The message is still being written, and this is its last run. */
  live?: boolean
  /** Where the run stands, for retries of its failed steps. */
  chatId?: string | null
  msgId?: string
  agentId?: string
}

/** What the assistant is doing, or has done, in one quiet line; its steps unfold below. */
export function ActivityGroup({ items, live = false, ...place }: ActivityGroupProps) {
  const [isOpen, setOpen] = useState(false)
  const t = useUiText()
  const activity = activityOf(items, live)
  const { steps, asking, running, isThinking } = activity
  const where = useAppStore((state) => whereAsked(state, asking?.approvalId))
  const isAtWork = !asking && (!!running || isThinking)
  const hasMore = steps.length > 0 || items.some((item) => item.type === 'reasoning' && item.text.trim())
  const toOpen = steps.length ? `${t('showSteps')} (${steps.length})` : t('showThinking')
  const Icon = steps.length ? ListChecks : Brain

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields
    <div className="activity" role="group" aria-label="Assistant activity">
      <div className="activity-line" data-tone={asking && 'warn'}>
        {isAtWork ? <Spinner size={17} /> : !asking && <Icon />}
        <p>
          <span className={isAtWork ? 'shimmer' : undefined}>
            {activityText(activity)}
            {where}
          </span>{' '}
          {isAtWork && running?.startedAt && <Elapsed since={running.startedAt} />}
          {hasMore && (
            <button type="button" className="link" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
              {isOpen ? t('hideSteps') : toOpen}
            </button>
          )}
          <AgentsLink steps={steps} />
        </p>
        {asking?.approvalId && (
          <ApprovalAnswers key={asking.approvalId} id={asking.approvalId} question={activityText(activity)} />
        )}
      </div>
      {isOpen && (
        <ul>
          {items.map((item, index) =>
            item.type === 'tool' ? (
              <Guard
                key={item.id || index}
                retryOn={item}
                fallback={
                  <li>
                    <FaultNote />
                  </li>
                }
              >
                <ActivityStep part={item} {...place} />
              </Guard>
            ) : (
              // biome-ignore lint/suspicious/noArrayIndexKey: items keep their places
              <Thought key={index} text={item.text} />
            ),
          )}
        </ul>
      )}
    </div>
  )
}

/** Beside another chat, a question says which one it belongs to. */
function whereAsked({ approvals, chats, split }: AppState, approvalId?: string): string {
  if (!approvalId || split.chatIds.length < 2) return ''
  const chatId = approvals.find(({ id }) => id === approvalId)?.chatId
  if (!chatId) return ''
  const title = chats.find(({ id }) => id === chatId)?.title || 'chat'
  const pane = split.chatIds.indexOf(chatId)
  return ` (${title}${pane < 0 ? '' : ` · Pane ${pane + 1}`})`
}

function Elapsed({ since }: { since: number }) {
  return <time>{formatDuration(useNow(true) - since)}</time>
}

const MAX_THOUGHT = 1500

function Thought({ text }: { text: string }) {
  return text.trim() ? <li className="activity-thought">{excerpt(text.trim(), 0, MAX_THOUGHT)}</li> : null
}

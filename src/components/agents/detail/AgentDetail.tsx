import { Copy, Download, Link, Trash2 } from 'lucide-react'
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { type Agent, isActive, isReconciler } from '../../../../common/agents/agent.ts'
import { api, post } from '../../../api/client.ts'
import { Undos } from '../../activity/Undos.tsx'
import { MessageParts } from '../../chat/MessageParts.tsx'
import { Pause } from '../../chat/Pause.tsx'
import { copyMarkdown } from '../../reply/as-document.tsx'
import { MessageMarkdown } from '../../reply/MessageMarkdown.tsx'
import { SourcesDrawer } from '../../reply/SourcesDrawer.tsx'
import { ActionButton, IconButton } from '../../widgets/buttons.tsx'
import { ScrollingText } from '../../widgets/ScrollingText.tsx'
import { PanelHeader } from '../../widgets/SidePanel.tsx'
import { Tabs } from '../../widgets/Tabs.tsx'
import { tellCopied } from '../../widgets/tell-copied.ts'
import { toastFailure } from '../../widgets/toast-failure.ts'
import { AgentFailure } from '../AgentCard.tsx'
import { AskToRemove } from '../AskToRemove.tsx'
import { BackButton } from '../BackButton.tsx'
import { exportTrace, openAgent, stopAgent } from '../commands.ts'
import { SendLine } from '../SendLine.tsx'
import { AgentStatusBadge } from '../status.tsx'
import { AgentFacts } from './AgentFacts.tsx'
import { AgentTraceTimeline } from './AgentTraceTimeline.tsx'
import './detail.css'

/** In pixels: from this near its end, the transcript follows what is written. */
const NEAR_END = 200

const TABS = ['Transcript', 'Timeline', 'Export'] as const
type Tab = (typeof TABS)[number]

/** One agent, whole: what it did, what came of it, and a box to send it on. */
export function AgentDetail({ agent }: { agent: Agent }) {
  const { id, name, status, parts, retry, sources, result, error } = agent
  const isLive = isActive(agent)
  const [tab, setTab] = useState<Tab>('Transcript')
  const [highlightIndex, highlight] = useState<number>()
  /** The source that the open drawer shows first; undefined while it is closed. */
  const [source, openSource] = useState<number | null>()
  const closeSources = useCallback(() => openSource(undefined), [])
  const content = useFollowing(isLive && tab === 'Transcript')
  const followUp = useFollowUp(isLive)
  const report = useRef<HTMLElement>(null)
  // What the reports were merged into is what one opens it for.
  const [isAnswer] = useState(() => isReconciler(agent))
  useLayoutEffect(() => {
    if (isAnswer) report.current?.scrollIntoView()
  }, [isAnswer])
  return (
    <div className="side">
      <PanelHeader
        before={<BackButton />}
        title={name}
        badge={<AgentStatusBadge status={status} />}
        actions={<StopOrRemove id={id} isLive={isLive} />}
      />
      <AgentFacts agent={agent} />
      <Tabs
        label="Agent detail views"
        tabs={TABS}
        tab={tab}
        onChange={setTab}
        nameOf={(word) => `${word} tab`}
      />
      <div
        key={tab}
        className="side-scroll agents-body"
        role="tabpanel"
        aria-label={tab}
        data-selection-scope="agent"
      >
        <div ref={content} className="stack agents-detail">
          {tab === 'Transcript' && (
            <div className="card stack agents-transcript">
              <MessageParts
                parts={parts}
                live={isLive}
                agentId={id}
                citations={sources}
                highlightIndex={highlightIndex}
                onOpenSource={openSource}
              />
              <Undos message={agent} />
              {status === 'running' && <Pause retry={retry} hasBegun={parts.length > 1} />}
            </div>
          )}
          {tab === 'Timeline' && <AgentTraceTimeline agent={agent} onHighlight={highlight} />}
          {tab === 'Export' && <Export id={id} />}
          {!!sources?.length && (
            <ActionButton
              size="sm"
              className="justify-self-start"
              icon={Link}
              aria-label={`Show ${sources.length} sources for this report`}
              onClick={() => openSource(null)}
            >
              Sources ({sources.length})
            </ActionButton>
          )}
          {status === 'done' && result && (
            <section ref={report} className="card stack agents-report">
              <header>
                <h3>Final report</h3>
                <IconButton icon={Copy} label="Copy report" onClick={() => copyReport(result)} />
              </header>
              <MessageMarkdown text={result} citations={sources} onOpen={openSource} />
            </section>
          )}
          {error && (
            <div>
              <AgentFailure agent={agent} />
              <details className="chat-raw">
                <summary>Raw details</summary>
                <ScrollingText>{error}</ScrollingText>
              </details>
            </div>
          )}
        </div>
      </div>
      {!isLive && (
        <SendLine
          ref={followUp.field}
          keptAs={`follow-up ${id}`}
          aria-label="Follow-up for this agent"
          placeholder="Give this agent a follow-up…"
          button={{ children: 'Send', variant: 'primary', 'aria-label': 'Send follow-up' }}
          send={(text) => {
            followUp.write()
            return post(`/api/agents/${id}/message`, { text })
          }}
        />
      )}
      <SourcesDrawer
        open={source !== undefined}
        onClose={closeSources}
        sources={sources}
        selectedN={source}
        onSelect={openSource}
        chatId={agent.parentChatId ?? undefined}
      />
    </div>
  )
}

function StopOrRemove({ id, isLive }: { id: string; isLive: boolean }) {
  const remove = () => {
    void toastFailure(api(`/api/agents/${id}`, { method: 'DELETE' }))
    openAgent(null)
  }
  if (!isLive) {
    const question = 'Remove this agent and its report?'
    return <AskToRemove icon={Trash2} label="Remove agent" question={question} onRemove={remove} />
  }
  return (
    <ActionButton size="sm" variant="danger" onClick={() => stopAgent(id)}>
      Stop
    </ActionButton>
  )
}

function Export({ id }: { id: string }) {
  return (
    <div className="card stack agents-card justify-items-start">
      <p>
        Download a redacted trace of this agent for debugging. Password, vault and token values are never
        included.
      </p>
      <ActionButton size="sm" icon={Download} aria-label="Export trace" onClick={() => exportTrace(id)}>
        Export trace (.md)
      </ActionButton>
    </div>
  )
}

const copyReport = async (text: string) => tellCopied('Report', await copyMarkdown(text))

/** The field for a follow-up goes while the agent works. Whoever wrote there, and is nowhere else by then, goes on in it. */
function useFollowUp(isLive: boolean) {
  const field = useRef<HTMLInputElement>(null)
  const hasWritten = useRef(false)
  /** What has had the focus since the field went. */
  const heir = useRef<Element>(null)
  useEffect(() => {
    if (!isLive && heir.current === document.activeElement) field.current?.focus()
    heir.current = null
    if (!isLive || !hasWritten.current) return
    hasWritten.current = false
    // The window gives the focus to another place just after this.
    setTimeout(() => {
      heir.current = document.activeElement
    })
  }, [isLive])
  const write = () => {
    hasWritten.current = true
  }
  return { field, write }
}

/** Keeps the end of what grows inside a scrolling box in view, unless the person reads further up. */
function useFollowing(isOn: boolean) {
  const content = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!isOn) return
    const view = content.current!.parentElement!
    let height = 0
    const observer = new ResizeObserver(() => {
      const wasNear = height - view.scrollTop - view.clientHeight < NEAR_END
      height = view.scrollHeight
      if (wasNear) view.scrollTop = height
    })
    observer.observe(content.current!)
    return () => observer.disconnect()
  }, [isOn])
  return content
}

import {
  Bot,
  CalendarClock,
  Columns2,
  GitPullRequest,
  Globe,
  Images,
  Library,
  type LucideIcon,
  Presentation,
  Users,
  Workflow,
} from 'lucide-react'
import { useUiText } from '../../../i18n/language.ts'
import { canOpen } from '../../../slots/openable.ts'
import { panels } from '../../../slots/panels.ts'
import { isSplitShown } from '../../../store/shown-chats.ts'
import { useAppStore } from '../../../store/store.ts'
import { countVotes } from '../../../store/studies.ts'
import { useNow } from '../../widgets/hooks.ts'
import { Badge } from '../../widgets/marks.tsx'
import { toastFailure } from '../../widgets/toast-failure.ts'
import { togglePanel } from '../palette/window-commands.ts'
import { BarButton, DialogButton } from './BarButton.tsx'

/** What opens beside or over the chat. */
export function Panels() {
  const t = useUiText()
  return (
    <div className="frame-group">
      <PanelButton panel="browser" icon={Globe} word={t('browser')} name="browser" title="Browser" />
      <PanelButton panel="gallery" icon={Images} word="Gallery" name="gallery" title="Generation Gallery" />
      <PanelButton
        panel="research"
        icon={Library}
        word="Research"
        name="research library"
        title="Research library"
      />
      <DialogButton
        dialog="decks"
        opens={{ decks: true }}
        icon={Presentation}
        word="Deck"
        label="Open Deck Studio"
        title="Deck Studio"
      />
      <PanelButton panel="agents" icon={Bot} word={t('agents')} name="agents" title="Agents" />
      <PanelButton panel="people" icon={Users} word="People" name="People panel" title="People" />
      <SplitButton />
      <PanelButton
        panel="github"
        icon={GitPullRequest}
        word="PRs"
        name="pull requests"
        title="Pull requests"
      />
      <PanelButton panel="workflows" icon={Workflow} word="Workflows" name="workflows" title="Workflows" />
      <PanelButton panel="schedule" icon={CalendarClock} word="Schedule" name="schedule" title="Schedule" />
    </div>
  )
}

interface PanelButtonProps {
  /** The name under which the panel is registered. */
  panel: string
  icon: LucideIcon
  word: string
  /** What the panel is called after "Show" and "Hide". */
  name: string
  title: string
}

function PanelButton({ panel, icon, word, name, title }: PanelButtonProps) {
  const isOpen = useAppStore((state) => state.ui.right === panel)
  const web = useAppStore((state) => state.web)
  if (!canOpen(panels[panel], web)) return null
  return (
    <BarButton
      icon={icon}
      word={word}
      label={`${isOpen ? 'Hide' : 'Show'} ${name}`}
      title={title}
      active={isOpen}
      onClick={() => togglePanel(panel)(useAppStore.getState())}
    >
      {panel === 'agents' && <AgentCounts />}
    </BarButton>
  )
}

export function ActiveAgents() {
  const active = useAppStore((state) => state.activeAgents)
  return active > 0 && <Badge tone="accent">{active}</Badge>
}

function AgentCounts() {
  const votes = useAppStore(countVotes)
  // No event tells that a vote's time is up.
  useNow(votes > 0)
  const waiting = useAppStore((state) => state.approvals.length) + votes
  return (
    <>
      <ActiveAgents />
      {waiting > 0 && (
        <Badge tone="warn">
          {waiting} <span>waiting</span>
        </Badge>
      )}
    </>
  )
}

function SplitButton() {
  const isSplit = useAppStore(isSplitShown)
  const hasSecond = useAppStore((state) => state.chats.length > 1)
  const { toggleSplit } = useAppStore.getState()
  return (
    <BarButton
      icon={Columns2}
      word="Split view"
      label="Split view"
      aria-pressed={isSplit}
      disabled={!isSplit && !hasSecond}
      onClick={() => toastFailure(toggleSplit())}
    />
  )
}

import { flushSync } from 'react-dom'
import type { Command } from '../../../slots/commands.ts'
import { canOpen } from '../../../slots/openable.ts'
import { panels } from '../../../slots/panels.ts'
import type { AppState } from '../../../store/state.ts'
import { toggleSidebar } from '../side-columns.ts'

const hasPanel =
  (name: string) =>
  ({ web }: AppState) =>
    canOpen(panels[name], web)

/** Opens a panel at the right, in place of whatever was open, or closes it. */
export const togglePanel =
  (name: string) =>
  ({ ui, setUi }: AppState) =>
    setUi({ right: ui.right === name ? null : name })

const tellPanel =
  (name: string, title: string) =>
  ({ ui }: AppState) =>
    `${title} panel ${ui.right === name ? 'open' : 'closed'}`

/** What shows and hides parts of the window. */
export const windowCommands: Record<string, Command> = {
  'start-agent': {
    group: 'Actions',
    title: 'Start a new agent',
    hint: 'Open Agents and start one agent',
    keywords: 'agent background spawn worker',
    isOffered: hasPanel('agents'),
    run({ setUi }) {
      // A form that is open already comes anew, with all that was typed: so it takes the focus.
      flushSync(() => setUi({ right: 'agents', newAgent: false }))
      setUi({ newAgent: true })
    },
  },
  'open-shortcuts': {
    group: 'Actions',
    title: 'Keyboard shortcuts',
    hint: 'Show every shortcut',
    keywords: 'shortcuts keys help keyboard bindings',
    run: ({ setShortcutsOpen }) => setShortcutsOpen(true),
  },
  'toggle-agents': {
    group: 'Panels',
    title: 'Toggle Agents panel',
    hint: 'Show or hide Agents',
    keywords: 'agents panel swarm watch',
    isOffered: hasPanel('agents'),
    run: togglePanel('agents'),
    tells: tellPanel('agents', 'Agents'),
  },
  'toggle-browser': {
    group: 'Panels',
    title: 'Toggle Browser panel',
    hint: 'Show or hide the DADUV Browser',
    keywords: 'browser panel daduv web page',
    isOffered: hasPanel('browser'),
    run: togglePanel('browser'),
    tells: tellPanel('browser', 'Browser'),
  },
  'toggle-sidebar': {
    group: 'Panels',
    title: 'Toggle chat list',
    hint: 'Show or hide the sidebar',
    keywords: 'sidebar chat list hide show',
    run: toggleSidebar,
    tells: ({ ui }) => `Chat list ${ui.sidebar ? 'open' : 'closed'}`,
  },
}

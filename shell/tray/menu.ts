import type { TraySnapshot } from '../../common/tray.ts'
import { IS_MAC, IS_WIN } from '../../core/system/platform.ts'
import { stopAllAgents } from '../../core/tray/stop-all.ts'
import { type MenuEntry, SEPARATOR } from '../desktop/tray.ts'
import { APP_NAME } from '../launch.ts'
import type { Shell } from '../shell.ts'
import { openWindow } from '../window/main-window.ts'
import { argumentOf, handleTaskbarAction, openFromTray, recentChats, TASKS, type Task } from './actions.ts'

export const MAX_RECENT = IS_WIN || IS_MAC ? 5 : 3

export function buildTrayMenu(
  shell: Shell,
  { latestFinished, nextApproval, summary }: TraySnapshot,
): MenuEntry[] {
  const itemOf = (task: Task): MenuEntry => ({
    id: argumentOf(task),
    label: task.label,
    click: () => void handleTaskbarAction(shell, task),
  })
  const recent = recentChats(shell, MAX_RECENT).map(itemOf)
  const latest = latestFinished?.data
  const approval = nextApproval && {
    approvalId: nextApproval.id,
    chatId: nextApproval.chatId ?? undefined,
    agentId: nextApproval.agentId ?? undefined,
  }
  return [
    { id: 'open', label: `Open ${APP_NAME}`, click: () => void openWindow(shell) },
    {
      id: 'latest',
      label: 'Open latest finished item',
      ...(latest && { click: () => void openFromTray(shell, latest) }),
    },
    {
      id: 'approve',
      label: 'Approve next item',
      ...(approval && { click: () => void openFromTray(shell, approval) }),
    },
    { id: 'summary', label: summary },
    { id: 'stop', label: 'Stop all agents', click: () => void (shell.core && stopAllAgents(shell.core)) },
    SEPARATOR,
    ...TASKS.map(itemOf),
    SEPARATOR,
    ...recent,
    ...(recent.length ? ([SEPARATOR] as const) : []),
    itemOf({ type: 'quit-app', label: 'Quit' }),
  ]
}

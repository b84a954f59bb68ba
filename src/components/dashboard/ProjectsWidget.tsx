import { SHOWN } from '../../../common/dashboard.ts'
import { useAppStore } from '../../store/store.ts'
import { putDraft } from '../widgets/put-draft.ts'
import { toastFailure } from '../widgets/toast-failure.ts'
import type { WidgetProps } from './widgets.ts'

export function ProjectsWidget({ chatId }: WidgetProps) {
  const told = useAppStore((state) => state.dashboard?.projects)
  const known = useAppStore((state) => state.projects)
  const projects = told?.projects.length ? told.projects : known.slice(0, SHOWN)
  const playbooks = told?.playbooks ?? []
  if (!projects.length && !playbooks.length)
    return <p>No projects yet. Create one in the sidebar to keep chats and instructions together.</p>
  return (
    <div className="dashboard-rows">
      {projects.map(({ id, name, sharing }) => (
        <button
          key={id}
          type="button"
          className="row"
          aria-label={`Open project ${name} and start a chat`}
          onClick={() => startChatIn(id)}
        >
          <span dir="auto">{name}</span>
          {sharing === 'private' && <small>Private</small>}
        </button>
      ))}
      {playbooks.length > 0 && <h4>Playbooks</h4>}
      {playbooks.map(({ id, title, task }) => (
        <button
          key={id}
          type="button"
          className="row"
          aria-label={`Use playbook ${title}`}
          onClick={() => putDraft(chatId, wholeTask(id) || task || title)}
        >
          <span dir="auto">{title}</span>
        </button>
      ))}
    </div>
  )
}

function startChatIn(projectId: string): void {
  const { setSelectedProject, newChatInProject } = useAppStore.getState()
  setSelectedProject(projectId)
  void toastFailure(newChatInProject(projectId))
}

/** The whole task of a playbook: the dashboard's copy of a long one is cut short. */
const wholeTask = (id: string) =>
  useAppStore.getState().playbooks.find((playbook) => playbook.id === id)?.task

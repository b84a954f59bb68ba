import { Plus } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import type { ProjectRecord } from '../../../common/projects.ts'
import { useUiText } from '../../i18n/language.ts'
import type { SectionProps } from '../../slots/sidebar.ts'
import { useIsMine } from '../../store/owning.ts'
import { useAppStore } from '../../store/store.ts'
import { ChatTree } from '../sidebar/ChatTree.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { bringIntoView } from '../widgets/in-view.ts'
import { toastFailure } from '../widgets/toast-failure.ts'

/** The chats of the selected project: all of them, whatever the filters above say. */
export function SelectedProject({ selection }: SectionProps) {
  const project = useAppStore((state) => state.projects.find(({ id }) => id === state.selectedProjectId))
  return project && <ProjectChats project={project} selection={selection} />
}

function ProjectChats({ project, selection }: SectionProps & { project: ProjectRecord }) {
  const { id, name } = project
  const isMine = useIsMine()(project)
  const t = useUiText()
  const all = useAppStore((state) => state.chats)
  const chats = useMemo(() => all.filter(({ projectId }) => projectId === id), [all, id])
  const { newChatInProject, startEditProject, setSelectedProject } = useAppStore.getState()
  const section = useRef<HTMLElement>(null)
  // Whoever chose the project wants to see it; for whoever opened a chat of it, the list must not move.
  const isOfOpenChat = useAppStore(({ chat }) => chat?.projectId === id)
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is only asked when the project changes
  useEffect(() => {
    if (!isOfOpenChat) bringIntoView(section.current)
  }, [id])

  return (
    <section ref={section} className="projects-chats" aria-label={`Chats in ${name}`}>
      <h2>
        <span className="truncate">Chats in {name}</span>
      </h2>
      <ActionButton size="sm" variant="soft" icon={Plus} onClick={() => toastFailure(newChatInProject(id))}>
        <span className="truncate">New chat in {name}</span>
      </ActionButton>
      <div className="projects-links">
        {isMine && (
          <button type="button" className="chip" onClick={() => startEditProject(id)}>
            {t('editProject')}
          </button>
        )}
        <button type="button" className="chip" onClick={() => setSelectedProject(null)}>
          {t('showAllChats')}
        </button>
      </div>
      {chats.length ? (
        <ChatTree chats={chats} selection={selection} />
      ) : (
        <p className="note px-2 py-1">No chats in this project yet.</p>
      )}
    </section>
  )
}

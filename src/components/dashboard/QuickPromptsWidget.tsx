import { chatModes, withStarter } from '../../../common/chats/modes.ts'
import { draftOf } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { putDraft } from '../widgets/put-draft.ts'
import type { WidgetProps } from './widgets.ts'

const quickPrompts = [
  {
    title: 'Research on the web',
    text: 'Search the web for the latest news about OpenRouter stealth models and summarize it with sources.',
  },
  {
    title: 'Check this PC',
    text: 'Show me system info for this PC, including GPU memory and whether the local AI servers are running.',
    hostOnly: true,
  },
  {
    title: 'DADUV fleet',
    text: 'List the devices in the DADUV fleet and tell me which are offline.',
    hostOnly: true,
  },
]

export function QuickPromptsWidget({ chatId, limited }: WidgetProps) {
  const isOffered = ({ hostOnly }: { hostOnly?: boolean }) => !(limited && hostOnly)
  return (
    <div className="dashboard-rows dashboard-prompts">
      {chatModes.filter(isOffered).map(({ id, name, starter, tip }) => (
        <button
          key={id}
          type="button"
          className="row"
          title={tip}
          aria-label={`Use ${name} prompt`}
          onClick={() => {
            const draft = draftOf(useAppStore.getState(), chatId)
            putDraft(chatId, withStarter(draft, starter, chatModes))
          }}
        >
          <span>{name}</span>
        </button>
      ))}
      {quickPrompts.filter(isOffered).map(({ title, text }) => (
        <button
          key={title}
          type="button"
          className="row"
          aria-label={`Quick prompt: ${title}`}
          onClick={() => putDraft(chatId, text)}
        >
          <span>{title}</span>
        </button>
      ))}
    </div>
  )
}

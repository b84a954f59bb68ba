import { Check, Copy, CornerDownRight, MessageSquare } from 'lucide-react'
import { isCard } from '../../../common/chats/cards.ts'
import { messageText, shownText } from '../../../common/chats/message-text.ts'
import type { AssistantMessage, ChatMessage } from '../../../common/chats/messages.ts'
import { isSidePage } from '../../api/launch.ts'
import { shell } from '../../api/shell.ts'
import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { Undos } from '../activity/Undos.tsx'
import { ApprovalCard } from '../frame/approvals/ApprovalCard.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { useMisclickGuard } from '../widgets/misclicks.ts'
import { useCopy } from '../widgets/use-copy.ts'
import { closeQuickAsk, PAGE_SHORTCUT, shortcutLabel } from './keys.ts'

/** The window is ready for typing before the typesetter has arrived. */
const Markdown = later(() => import('../reply/MessageMarkdown.tsx'), 'MessageMarkdown')

const isAnswer = (message: ChatMessage): message is AssistantMessage =>
  message.role === 'assistant' && !isCard(message)

/** The newest answer of the chosen chat, as it is written. */
export function Answer({ onFollowUp }: { onFollowUp(): void }) {
  const chatId = useAppStore((state) => state.quickChatId) ?? ''
  const answer = useAppStore(({ paneChats }) => paneChats[chatId]?.messages.findLast(isAnswer))
  const isBusy = useAppStore(({ busy, quickAsk }) => !!busy[chatId] || quickAsk.sending)
  // Over the page the window's own cards ask.
  const approval = useAppStore(({ approvals }) =>
    isSidePage ? approvals.find((request) => request.chatId === chatId) : undefined,
  )
  const onClickCapture = useMisclickGuard(approval?.id ?? '')
  const text = messageText(answer).trim()
  const shown = shownText(answer).trim()

  if (approval)
    return (
      <div onClickCapture={onClickCapture}>
        <ApprovalCard request={approval} />
      </div>
    )
  if (!shown && !answer?.error) return isBusy ? <Streaming /> : <FootNote />
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <section key={answer!.id} className="quick-ask-answer" aria-label="Answer" tabIndex={0}>
        <Markdown
          text={shown}
          streaming={answer!.status === 'streaming'}
          citations={answer!.sources}
          onOpen={() => openInChat(chatId)}
        />
        <ErrorLine text={answer!.error} />
      </section>
      <Undos message={answer!} newestOf={chatId} />
      <div className="actions">
        <ActionButton size="sm" icon={MessageSquare} onClick={() => openInChat(chatId)}>
          Open in chat
        </ActionButton>
        {text && <CopyButton text={text} />}
        <ActionButton size="sm" variant="ghost" icon={CornerDownRight} onClick={onFollowUp}>
          Ask follow-up
        </ActionButton>
      </div>
    </>
  )
}

async function openInChat(chatId: string): Promise<void> {
  const opened = isSidePage ? shell()?.quickAskOpenChat?.(chatId) : useAppStore.getState().openChat(chatId)
  await opened?.catch(() => {})
  closeQuickAsk()
}

function CopyButton({ text }: { text: string }) {
  const [copied, copy] = useCopy()
  const copyAll = async () => {
    const { asDocument } = await import('../reply/as-document.tsx')
    await copy(text, asDocument(text).innerHTML)
  }
  return (
    <ActionButton size="sm" variant="ghost" icon={copied ? Check : Copy} onClick={copyAll}>
      {copied ? 'Copied' : 'Copy'}
    </ActionButton>
  )
}

const Streaming = () => (
  <p className="quick-ask-foot note" role="status">
    <Spinner />
    Streaming answer…
  </p>
)

function FootNote() {
  // A web user's keys do not reach the PC that holds the global one.
  const registered = useAppStore(({ web, quickAsk }) => !web && quickAsk.info?.state.registered)
  const hasFailed = useAppStore(({ quickAsk }) => !!quickAsk.error)
  if (hasFailed) return null
  return (
    <p className="quick-ask-foot note">
      Shortcut: {shortcutLabel(registered || PAGE_SHORTCUT, 'Ctrl/⌘')}. The full thread opens in the main
      window.
    </p>
  )
}

import { ChatView } from '../components/chat/ChatView.tsx'
import { ConnectionBar } from '../components/chat/ConnectionBar.tsx'
import { ContextUsageBar } from '../components/chat/ContextUsageBar.tsx'
import { NoAnswer } from '../components/chat/NoAnswer.tsx'
import { PinnedMessages } from '../components/chat/PinnedMessages.tsx'
import { PrivateBar } from '../components/chat/PrivateBar.tsx'
import { SelectionBookmarkPopover } from '../components/chat/SelectionBookmarkPopover.tsx'
import { SplitView } from '../components/chat/SplitView.tsx'
import { TextPartView } from '../components/chat/TextPartView.tsx'
import { bars } from '../slots/bars.ts'
import { hiddenButtons } from '../slots/messages.ts'
import { partViews } from '../slots/parts.ts'
import { overlays, places } from '../slots/window.ts'

places.chat = ChatView
places.split = SplitView
overlays.add(100, SelectionBookmarkPopover)

bars.notices.add(100, PrivateBar)
bars.notices.add(200, ConnectionBar)
bars.facts.add(100, ContextUsageBar)
bars.besideContext.add(100, PinnedMessages)
bars.emptyChat.add(100, NoAnswer)

partViews.text = TextPartView

// Photos and the results of agents and studies: the chat's model would write something else in their place.
hiddenButtons.add(200, { fits: ({ source }) => !!source, buttons: ['regenerate'] })

/**
 * The one store of the interface: everything on the screen is drawn from `useAppStore`, and every server
 * event ends up in it.
 *
 *     const chats = useAppStore((state) => state.chats)     // draws again when `chats` changes
 *     const { toast } = useAppStore.getState()              // actions and single looks, outside of drawing
 *
 * Select the smallest thing that you draw, and never build a new list or record in a selector (or wrap it
 * in `useShallow`). No record is changed in place: what did not change stays the same record.
 *
 * **A slice** is a file here with an interface of its fields and actions, and a function that makes them; its line
 * stands below, and adds them to `AppState`. With `atStart` it says what it takes out of the whole
 * state and which list it loads. `outbox.ts` shows all of it.
 *
 * **An action** is a member of its slice. When the person started it, a failure goes to the caller, who shows
 * `toast(message, 'bad')`; loads in the background go through `refresher` and never fail. Local storage
 * (`storage.ts`) never fails either.
 *
 * **Event handlers** are given to `onEvents`: a few in the slice's own file, many in a file in `events/` with a
 * line in `events/handlers.ts`. What changes a chat's messages goes through `changeChat`, which also reaches a
 * chat that is just being read.
 */
import { create } from 'zustand'
import { agents } from './agents.ts'
import { appLinks } from './app-links.ts'
import { approvals } from './approvals.ts'
import { bids } from './bids.ts'
import { bookmarks } from './bookmarks.ts'
import { browser } from './browser.ts'
import { canvas } from './canvas.ts'
import { chats } from './chats.ts'
import { codeHost } from './code-host.ts'
import { compare } from './compare.ts'
import { composer } from './composer.ts'
import { composerFiles, keepFiles } from './composer-files.ts'
import { composerOptions, followSettings } from './composer-options.ts'
import { dashboard } from './dashboard.ts'
import { decks } from './decks.ts'
import { drafts } from './drafts.ts'
import { fileIndex } from './file-index.ts'
import { focusGroups } from './focus-groups.ts'
import { folders } from './folders.ts'
import { gallery } from './gallery.ts'
import { inline } from './inline.ts'
import { knowledge } from './knowledge.ts'
import { media } from './media.ts'
import { memory } from './memory.ts'
import { messages } from './messages.ts'
import { newChats } from './new-chats.ts'
import { organize } from './organize.ts'
import { outbox } from './outbox.ts'
import { panes } from './panes.ts'
import { people } from './people.ts'
import { playbooks } from './playbooks.ts'
import { projects } from './projects.ts'
import { promptLibrary } from './prompt-library.ts'
import { quickAsk } from './quick-ask.ts'
import { research } from './research.ts'
import { schedules } from './schedules.ts'
import { screen } from './screen.ts'
import { screenViewer } from './screen-viewer.ts'
import { services } from './services.ts'
import { settings } from './settings.ts'
import { sites } from './sites.ts'
import { start } from './start.ts'
import { starters } from './starters.ts'
import type { AppState, GetState, SetState } from './state.ts'
import { stories } from './stories.ts'
import { tasks } from './tasks.ts'
import { tournaments } from './tournaments.ts'
import { tutor } from './tutor.ts'
import { undos } from './undos.ts'
import { verification } from './verification.ts'
import { voice } from './voice.ts'
import { webLink } from './web-link.ts'
import { workflows } from './workflows.ts'
import { writing } from './writing.ts'

const slices = (set: SetState, get: GetState) => ({
  ...start(set, get),
  ...services(set, get),
  ...settings(set, get),
  ...chats(set, get),
  ...newChats(set, get),
  ...organize(set, get),
  ...panes(set, get),
  ...messages(set, get),
  ...bookmarks(set, get),
  ...drafts(set, get),
  ...composer(set, get),
  ...composerFiles(set, get),
  ...composerOptions(set, get),
  ...writing(set, get),
  ...approvals(set, get),
  ...undos(set, get),
  ...appLinks(set, get),
  ...agents(set, get),
  ...outbox(set, get),
  ...media(set, get),
  ...stories(set, get),
  ...memory(set, get),
  ...people(set, get),
  ...knowledge(set, get),
  ...folders(set, get),
  ...projects(set, get),
  ...starters(set, get),
  ...dashboard(set, get),
  ...playbooks(set, get),
  ...gallery(set, get),
  ...promptLibrary(set, get),
  ...research(set, get),
  ...workflows(set, get),
  ...tournaments(set, get),
  ...verification(set, get),
  ...compare(set, get),
  ...focusGroups(set, get),
  ...bids(set, get),
  ...browser(set, get),
  ...decks(set, get),
  ...sites(set, get),
  ...canvas(set, get),
  ...codeHost(set, get),
  ...tasks(set, get),
  ...tutor(set, get),
  ...voice(set, get),
  ...webLink(set, get),
  ...fileIndex(set, get),
  ...schedules(set, get),
  ...quickAsk(set, get),
  ...inline(set, get),
  ...screenViewer(set, get),
  ...screen(set, get),
})

declare module './state.ts' {
  interface AppState extends ReturnType<typeof slices> {}
}

export const useAppStore = create<AppState>()(slices)

useAppStore.subscribe((state, before) => {
  if (state.settings !== before.settings) useAppStore.setState((state) => followSettings(state, before))
  if (state.composerFiles !== before.composerFiles) keepFiles(state, before)
})

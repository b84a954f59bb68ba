/**
 * Each file here enters what one folder of `components/` adds to the screen into the tables of `slots/`. Only
 * the entry file imports this one. What a file imports is loaded at every start: views that are not always on
 * the screen come through `later`.
 */

// The places of the window.
import './frame.ts'
import './sidebar.ts'
import './chat.ts'
import './composer.ts'
import './settings.ts'

// The features, by the alphabet.
import './agents.ts'
import './bookmarks.ts'
import './browser.ts'
import './code-host.ts'
import './connectors.ts'
import './decks.ts'
import './documents.ts'
import './gallery.ts'
import './knowledge.ts'
import './memory.ts'
import './people.ts'
import './playbooks.ts'
import './prompt-library.ts'
import './search.ts'
import './sheets.ts'
import './presence.ts'

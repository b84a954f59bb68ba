/**
 * Each file here enters what one folder of `components/` adds to the screen into the tables of `slots/`. Only
 * the entry file imports this one. What a file imports is loaded at every start: views that are not always on
 * the screen come through `later`.
 */

// The places of the window come first, then the features.
import './frame.ts'
import './sidebar.ts'
import './chat.ts'
import './composer.ts'
import './settings.ts'
import './features.ts'

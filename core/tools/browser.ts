import { ofGroup } from './arguments.ts'
import { choose, click, fillSecret, pressKey, scroll, typeText } from './browser/actions.ts'
import { goInHistory, openPage, picturePage, readPage, runScript, waitForPage } from './browser/pages.ts'
import { browserTool } from './browser/step.ts'
import { listIdentities, manageTabs } from './browser/tabs.ts'
import { uploadFile } from './browser/upload.ts'

/** The embedded browser, in which each chat and agent has tabs of its own. */
export const browserTools = ofGroup('browser', [
  ...[openPage, readPage, click, typeText, choose, pressKey, scroll, picturePage].map(browserTool),
  ...[goInHistory, manageTabs, waitForPage, uploadFile, fillSecret].map(browserTool),
  listIdentities,
  browserTool(runScript),
])

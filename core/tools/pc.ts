import { ofGroup } from './arguments.ts'
import { editFileTool, writeFileTool } from './pc/change-files.ts'
import { clipboardReadTool, clipboardWriteTool, openTargetTool } from './pc/desktop.ts'
import { findFilesTool } from './pc/find-files.ts'
import { listDirectoryTool, searchFilesTool } from './pc/folders.ts'
import { inputTool } from './pc/input.ts'
import { readFileTool } from './pc/read-file.ts'
import { screenshotTool, snapshotTool } from './pc/screen.ts'
import { shellTool } from './pc/shell.ts'
import { systemInfoTool } from './pc/system-info.ts'

/** The assistant's hands on this PC, in the order in which models are offered them. */
export const pcTools = ofGroup('pc', [
  shellTool,
  readFileTool,
  writeFileTool,
  editFileTool,
  listDirectoryTool,
  searchFilesTool,
  openTargetTool,
  clipboardReadTool,
  clipboardWriteTool,
  screenshotTool,
  snapshotTool,
  inputTool,
  systemInfoTool,
  findFilesTool,
])

import { movedFolders } from '../system/personal-folders.ts'

interface PlatformFacts {
  pc: string
  voice: string
  launch: string
  /** Where the shell tool's name would mislead, or a folder's. */
  shell: string[]
}

const LAUNCHER_LINKS =
  "a game launcher's link (`com.epicgames.launcher://apps/<id>?action=launch&silent=true`, `steam://rungameid/<id>`)"

const WINDOWS: PlatformFacts = {
  pc: 'Windows PC',
  voice: 'Windows Voice Access and dictation; give steps as Voice Access steps',
  launch: `\`Start-Process\`, ${LAUNCHER_LINKS} or \`open_target\``,
  shell: [],
}

const MAC: PlatformFacts = {
  pc: 'Mac',
  voice: 'macOS Voice Control and dictation; give steps as Voice Control steps',
  launch: `\`open -a "App Name"\`, ${LAUNCHER_LINKS} or \`open_target\``,
  shell: ['{run_powershell} runs zsh on this Mac, not PowerShell.', 'The Win key of {pc_input} is Command.'],
}

const LINUX: PlatformFacts = {
  pc: 'Linux PC',
  voice: 'the Dictate button of Brennic AI and voice control; give plain spoken steps',
  launch:
    '`setsid -f <command>`, `gtk-launch <app>.desktop`, a launcher link such as `steam://rungameid/<id>` through `xdg-open`, or {open_target}',
  shell: ['{run_powershell} runs bash on this Linux PC, not PowerShell.'],
}

const OF_THIS_SYSTEM = { win32: WINDOWS, darwin: MAC }[process.platform as string] ?? LINUX
/** Commands would look for them below the home folder. */
const FOLDERS = movedFolders().map(([name, place]) => `The user's ${name} folder is \`${place}\`.`)

/** What the prompts say of the operating system that the program runs on. */
export const platform: PlatformFacts = { ...OF_THIS_SYSTEM, shell: [...OF_THIS_SYSTEM.shell, ...FOLDERS] }

/** On the linked PCs of an organisation's people, which may run anything. */
export const LINKED_LAUNCH = `\`open_target\`, ${LAUNCHER_LINKS}, or \`Start-Process\` on Windows, \`gtk-launch\` on Linux and \`open -a\` on a Mac`

import { isLinuxPlatform, isMacPlatform } from '../../widgets/platform.ts'

const WORDINGS = {
  mac: {
    startAtSignIn: 'Start at sign-in',
    startsHow:
      'Brennic AI starts when you sign in to the Mac, straight into the menu bar icon, without opening a window or taking the keyboard.',
    systemTheme: 'Match macOS',
    speaksHow: 'Speaks each finished answer with the macOS voice.',
  },
  linux: {
    startAtSignIn: 'Start at sign-in',
    startsHow:
      'Brennic AI starts when you sign in, straight into the tray icon, without opening a window or taking the keyboard.',
    systemTheme: 'Match the system',
    speaksHow: 'Speaks each finished answer with the system voice (speech-dispatcher).',
  },
  windows: {
    startAtSignIn: 'Start with Windows',
    startsHow:
      'Brennic AI starts when you sign in to Windows, straight into the tray icon, without opening a window or taking the keyboard.',
    systemTheme: 'Match Windows',
    speaksHow: 'Speaks each finished answer with the Windows voice.',
  },
}

/** The texts that name this PC's system. */
export const wording = WORDINGS[isMacPlatform ? 'mac' : isLinuxPlatform ? 'linux' : 'windows']

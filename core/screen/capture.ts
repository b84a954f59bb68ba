import type { App } from '../../common/app.ts'
import type { FileMeta } from '../../common/files.ts'
import { allowOnMac } from '../system/mac-permission.ts'
import { IS_MAC, IS_WIN } from '../system/platform.ts'
import { savePrivateUpload, saveUpload } from '../uploads/uploads.ts'

const GUIDANCE = {
  mac: `Screen capture returned a black image, which usually means Screen Recording permission is off. ${allowOnMac('Screen Recording')}, then try Capture screen again. Nothing was saved.`,
  linux:
    'Screen capture returned a black image or was denied by the desktop portal, which usually means screenshot permission is off. Allow it when GNOME asks, or run the installer again to grant Brennic AI the screenshot permission, then try Capture screen again. Nothing was saved.',
  windows:
    'Screen capture returned a black image, which usually means another app is covering the screen or permission was denied. Close covering windows or allow screen capture for Brennic AI, then try Capture screen again. Nothing was saved.',
}

const captureGuidance = () => GUIDANCE[IS_MAC ? 'mac' : IS_WIN ? 'windows' : 'linux']

/** Every display that shows something, as an upload. Those of a private chat stay in memory. */
export async function captureScreenToFile(app: App, isPrivate = false): Promise<FileMeta[]> {
  const shots = await app.screen.capture()
  if (!shots.length) throw new Error('No screens were captured. Nothing was saved.')
  const usable = shots.filter(({ data, black }) => data && !black)
  if (!usable.length) throw new Error(captureGuidance())

  const stamp = new Date().toISOString().replace(/[T:.]/g, '-').replace('Z', '')
  const save = isPrivate ? savePrivateUpload : saveUpload
  return Promise.all(
    usable.map(({ mime, data }, index) =>
      save(app.store, `screenshot-${stamp}-screen${index + 1}.jpg`, mime, Buffer.from(data, 'base64')),
    ),
  )
}

import { SCREENSHOT_NAME } from '../../../common/quick-ask.ts'
import { uploadToServer } from '../../api/client.ts'
import { shell } from '../../api/shell.ts'

const QUALITY = 0.85

export const canTakeScreenshot = () => !!shell()?.quickAskCapture || !!navigator.mediaDevices?.getDisplayMedia

/** Stores a picture of the screen: by the desktop program, or of what the person shares in their browser. */
export async function takeScreenshot(): Promise<{ id: string; name: string }> {
  const capture = shell()?.quickAskCapture
  if (capture) return { id: (await capture()).screenshotId, name: 'Screenshot' }
  const picture = await sharedPicture()
  const { id } = await uploadToServer(new File([picture], SCREENSHOT_NAME, { type: picture.type }))
  return { id, name: SCREENSHOT_NAME }
}

async function sharedPicture(): Promise<Blob> {
  const share = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: false })
  try {
    const video = Object.assign(document.createElement('video'), { srcObject: share, muted: true })
    await video.play()
    const canvas = new OffscreenCanvas(video.videoWidth, video.videoHeight)
    canvas.getContext('2d')!.drawImage(video, 0, 0)
    return await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
  } finally {
    for (const track of share.getTracks()) track.stop()
  }
}

import { GRID } from '../../../common/files.ts'
import { post, type UploadOptions, uploadToServer } from '../../api/client.ts'
import type { ViewedFile } from '../../store/screen-viewer.ts'
import { useAppStore } from '../../store/store.ts'
import { INK, LINE_WIDTH, marksOf, pathOf, type ScreenItem, type Stroke } from './strokes.ts'

const QUALITY = 0.9

/** A picture as the person has it before them. */
export interface Sheet {
  name: string
  image: HTMLImageElement
  strokes: Stroke[]
  chosen?: ScreenItem | null
}

/** Sends the question with the file and a marked copy of each marked sheet; that of a picture takes its place. */
export async function askAbout(
  file: ViewedFile,
  sheets: Sheet[],
  question: string,
  chatId?: string | null,
): Promise<void> {
  const { send, paneChats, chatId: openChatId } = useAppStore.getState()
  const target = chatId ?? openChatId
  const isPrivate = !!(target && paneChats[target]?.private)
  const copies: string[] = []
  for (const sheet of sheets)
    if (sheet.strokes.length || sheet.chosen)
      copies.push(await storeMarkedCopy(sheet, { private: isPrivate, chatId: target }))
  const ids = copies.length && file.kind !== 'pdf' ? copies : [file.id, ...copies]
  const sentTo = await send(question, ids, { chatId: target })

  // Left under the message box, it would go out once more with the next message.
  const { composerFiles, removeAttachment } = useAppStore.getState()
  const waiting = composerFiles[sentTo]?.find(({ id }) => id === file.id)
  if (waiting) removeAttachment(waiting.tmpId)
}

async function storeMarkedCopy(sheet: Sheet, options: UploadOptions): Promise<string> {
  const copy = new File([await composeAnnotatedImage(sheet)], `annotated-${sheet.name}`, {
    type: 'image/jpeg',
  })
  const { id } = await uploadToServer(copy, undefined, options)
  const annotations = marksOf(sheet.strokes, sheet.chosen)
  await post(`/api/files/${id}/annotations`, { annotations })
  return id
}

async function composeAnnotatedImage({ image, strokes, chosen }: Sheet): Promise<Blob> {
  await image.decode()
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = new OffscreenCanvas(width, height)
  const pen = canvas.getContext('2d')!
  // What is see-through would turn black.
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, width, height)
  pen.drawImage(image, 0, 0)

  pen.strokeStyle = pen.fillStyle = INK
  pen.lineJoin = pen.lineCap = 'round'
  pen.lineWidth = (LINE_WIDTH * width) / (image.width || width)
  for (const stroke of strokes) pen.stroke(new Path2D(pathOf(stroke, width, height)))
  if (chosen) drawMarker(pen, (chosen.x / GRID) * width, (chosen.y / GRID) * height)
  return canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
}

/** Draws a marker that grows with the picture, which a model may see scaled down. */
function drawMarker(pen: OffscreenCanvasRenderingContext2D, x: number, y: number): void {
  const { width } = pen.canvas
  pen.lineWidth = Math.max(3, width / 400)
  pen.beginPath()
  pen.arc(x, y, Math.max(14, width / 60), 0, 2 * Math.PI)
  pen.stroke()
  pen.font = `bold ${Math.max(16, width / 50)}px sans-serif`
  pen.fillText('1', x, y)
}

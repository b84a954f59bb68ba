/** The ways in which a drawing leaves its card. */
import { useAppStore } from '../../store/store.ts'
import { copyToClipboard } from '../widgets/copy.ts'
import { download } from '../widgets/download.ts'
import { tellCopied } from '../widgets/tell-copied.ts'
import { SVG_TYPE, svgToPng } from './png.ts'

export const copyAs = async (label: string, text: string) => tellCopied(label, await copyToClipboard(text))

export async function copyPng(svg: string): Promise<void> {
  try {
    // The clipboard is asked at once, while the click still counts; the picture follows.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': svgToPng(svg) })])
    tellCopied('PNG', true)
  } catch {
    tellCopied('PNG', false)
  }
}

export const saveSvg = (noun: string, svg: string) => download(`${noun}.svg`, svg, SVG_TYPE)

export async function savePng(noun: string, svg: string): Promise<void> {
  try {
    download(`${noun}.png`, await svgToPng(svg), 'image/png')
  } catch {
    useAppStore.getState().toast(`Could not make a PNG of this ${noun}`, 'bad')
  }
}

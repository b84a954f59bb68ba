import { isFileAddress, keyedAddress } from '../../core/system/address-key.ts'
import { isOwnAddress } from '../../core/system/own-address.ts'
import { quit } from '../quit.ts'
import type { Shell } from '../shell.ts'
import { pageOrigin } from './page-url.ts'

/** What the system may open for a page; addresses of other kinds lead nowhere. */
const FOR_THE_SYSTEM = ['http:', 'https:', 'mailto:']

const SIZE = { width: 1000, height: 800 }
const MINIMUM = { width: 500, height: 400 }

/** Opens what a page of the program links to: never in the page's own window. */
export async function openLink(shell: Shell, address: string): Promise<void> {
  const url = URL.parse(address)
  if (!url || !FOR_THE_SYSTEM.includes(url.protocol)) return
  if (isOwnAddress(shell.core!, address)) await showFile(shell, url)
  else await shell.desktop.open(url.href)
}

/** Stored files stay inside the program, in a window that cannot reach it. */
async function showFile(shell: Shell, address: URL): Promise<void> {
  if (!isFileAddress(address)) return
  const { core, desktop } = shell
  const origin = pageOrigin(shell)
  const window = await desktop.openWindow!({ origin, minimum: MINIMUM })
  window.on('closing', () => void window.close())
  window.on('link', (url) => void openLink(shell, url))
  window.on('key', (key) => void (key === 'quit' && quit(shell)))
  const [{ workArea }] = await desktop.displays()
  await window.place({
    x: workArea.x + Math.max(0, Math.round((workArea.width - SIZE.width) / 2)),
    y: workArea.y + Math.max(0, Math.round((workArea.height - SIZE.height) / 2)),
    ...SIZE,
  })

  const { pathname, search } = keyedAddress(address)
  const name = core!.store.fileMeta(pathname.split('/').at(-1)!)?.name ?? ''
  const page = new URL('/window.html', origin)
  page.search = String(new URLSearchParams({ name, file: pathname + search }))
  await window.load(page.href)
  await window.show({ focus: true })
}

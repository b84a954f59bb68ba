import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { App } from '../../../common/app.ts'
import { readRegistryFile } from '../../../core/system/personal-folders.ts'
import { freshFolder } from '../../start.ts'

test.runIf(process.platform === 'linux')(
  'a file for the Desktop lands where the person sees it, whatever the folder is called',
  async () => {
    const home = await freshFolder()
    onTestFinished(() => {
      vi.unstubAllEnvs()
      vi.resetModules()
    })
    vi.stubEnv('HOME', home)
    vi.stubEnv('XDG_CONFIG_HOME', home)
    writeFileSync(
      join(home, 'user-dirs.dirs'),
      '# made by the system\nXDG_DESKTOP_DIR="$HOME/Schreibtisch"\nXDG_MUSIC_DIR="$HOME/"\nXDG_VIDEOS_DIR="$HOME/Videos"\nXDG_DOCUMENTS_DIR="$HOME/cloud/Akten"\n',
    )
    mkdirSync(join(home, 'Desktop'))
    writeFileSync(join(home, 'Desktop', 'old.txt'), '')
    for (const folder of ['Desktop/kept', 'Schreibtisch/kept', 'cloud/Akten'])
      mkdirSync(join(home, folder), { recursive: true })
    writeFileSync(join(home, 'Schreibtisch/kept/seen.txt'), '')
    vi.resetModules()
    const { resolvePath } = await import('../../../core/pc/paths.ts')
    const { platform } = await import('../../../core/prompts/platform.ts')
    const places = {
      '~/Desktop/plan.md': 'Schreibtisch/plan.md',
      'desktop/a/b.txt': 'Schreibtisch/a/b.txt',
      '~/Desktop/old.txt': 'Desktop/old.txt',
      '~/Desktop/kept/new.txt': 'Desktop/kept/new.txt',
      '~/Desktop/kept/seen.txt': 'Schreibtisch/kept/seen.txt',
      '~/Desktop': 'Schreibtisch',
      '~/Music/song.mp3': 'Music/song.mp3',
      '~/Videos/x.mp4': 'Videos/x.mp4',
      '~/Desktops/x': 'Desktops/x',
    }
    for (const [given, place] of Object.entries(places))
      expect(resolvePath(given), given).toBe(join(home, place))
    expect(platform.shell).toContain(`The user's Desktop folder is \`${join(home, 'Schreibtisch')}\`.`)

    const { FileIndex } = await import('../../../core/file-index/file-index.ts')
    const { documentsFolder } = await import('../../../core/connectors/catalog.ts')
    const index = new FileIndex({ store: { settings: {} } } as App)
    expect(index.roots).toContain(documentsFolder())
    expect(documentsFolder()).toBe(join(home, 'cloud/Akten'))
  },
)

test('Windows tells its folders in letters or in bytes', () => {
  vi.stubEnv('USERPROFILE', 'C:\\Users\\Jörg')
  onTestFinished(() => void vi.unstubAllEnvs())
  const bytes = Buffer.from('%USERPROFILE%\\OneDrive\\Büro\0', 'utf16le').toString('hex', 0).match(/../g)!
  const text = `Windows Registry Editor Version 5.00\r\n\r\n[HKEY_CURRENT_USER\\x]\r\n"Desktop"=hex(2):${bytes.slice(0, 20)},\\\r\n  ${bytes.slice(20)}\r\n"Personal"="D:\\\\Papers"\r\n`
  expect([...readRegistryFile(text)]).toEqual([
    ['Desktop', 'C:\\Users\\Jörg\\OneDrive\\Büro'],
    ['Personal', 'D:\\Papers'],
  ])
})

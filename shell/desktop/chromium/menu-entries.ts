import { glob, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { movedFolders } from '../../../core/system/personal-folders.ts'

/**
 * The engine puts what it installs into the person's menu and onto the desktop of Linux, where it would start without
 * the program.
 */
export async function removeMenuEntries(profile: string): Promise<void> {
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const folders = [
    join(data, 'applications'),
    new Map(movedFolders()).get('Desktop') ?? join(homedir(), 'Desktop'),
    // The desktop of who has no folder for it.
    homedir(),
    // For menus of long ago, which still get one.
    join(homedir(), '.gnome/apps'),
  ]
  for (const folder of folders) {
    for await (const name of glob('chrome-*.desktop', { cwd: folder })) {
      const entry = join(folder, name)
      if (!(await readFile(entry, 'utf8')).includes(profile)) continue
      await rm(entry, { force: true })
      const icons = join(data, 'icons/hicolor')
      for await (const icon of glob(`*/apps/${basename(name, '.desktop')}.png`, { cwd: icons }))
        await rm(join(icons, icon), { force: true })
    }
  }
}

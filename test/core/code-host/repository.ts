import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { devNull } from 'node:os'
import { dirname, join } from 'node:path'
import { freshFolder } from '../../start.ts'

const AUTHOR = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org']

/** A real repository on the branch `main`, with these files in its first commit. */
export async function repository(files: Record<string, string>) {
  const folder = await freshFolder()
  const env = { ...process.env, GIT_CONFIG_GLOBAL: devNull }
  const git = (...args: string[]) =>
    execFileSync('git', [...AUTHOR, ...args], { cwd: folder, env, stdio: 'pipe' })
  function write(files: Record<string, string>): void {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), text)
    }
  }
  function commit(files: Record<string, string>): void {
    write(files)
    git('add', '--all')
    git('commit', '--message', 'Change')
  }
  git('init', '--initial-branch=main')
  commit(files)
  return { folder, git, write, commit }
}

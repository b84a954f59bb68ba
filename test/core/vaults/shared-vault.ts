import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { type Bench, freshFolder } from '../../start.ts'

export const git = (cwd: string, ...args: string[]): string =>
  execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe' }).trim()

/** A bare repository as a new vault has it, with nothing but its script, and the PCs that clone it. */
export async function sharedVault() {
  const root = await freshFolder()
  const gitConfig = join(root, 'gitconfig')
  writeFileSync(gitConfig, '[user]\nname = Ada\nemail = ada@example.com\n')
  vi.stubEnv('GIT_CONFIG_GLOBAL', gitConfig)
  onTestFinished(() => void vi.unstubAllEnvs())

  const bare = join(root, 'vault.git')
  const clone = (name: string) => {
    git(root, 'clone', bare, name)
    return join(root, name)
  }
  git(root, 'init', '--bare', bare)
  const first = clone('first')
  mkdirSync(join(first, 'bin'))
  writeFileSync(join(first, 'bin', 'brv.ps1'), '')
  git(first, 'add', '.')
  git(first, 'commit', '-m', 'The script')
  git(first, 'push', 'origin', 'HEAD')

  function pc(name: string) {
    const home = join(root, name)
    const repo = clone(join(name, 'vault'))
    return {
      repo,
      key: join(home, '.brenvault', 'age-key.txt'),
      /** From now on the bench runs on this PC. */
      host(bench: Bench) {
        vi.stubEnv('HOME', home)
        bench.app.store.saveSettings({ brenvault: { repo } })
      },
    }
  }
  return { bare, clone, pc }
}

/** The bench gets a vault of its own, set up. */
export async function withBrenvault(bench: Bench) {
  const pc = (await sharedVault()).pc('desk')
  pc.host(bench)
  await bench.post('/api/brenvault/init')
  return pc
}

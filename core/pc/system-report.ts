import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { arch, cpus, freemem, hostname, release, totalmem, uptime, userInfo, version } from 'node:os'
import { promisify } from 'node:util'
import type { App } from '../../common/app.ts'
import { IS_MAC, IS_WIN } from '../system/platform.ts'
import { runShell } from './shell.ts'
import { SYSTEM_SCRIPT } from './system-script.ts'

const SCRIPT_TIME = 20_000
const VERSION_TIME = 5000
const GB = 1e9
const HOUR = 3600

/** What this PC is, line by line, and which local models run on it. */
export async function systemReport(app: App): Promise<string> {
  const [os, { out }, models] = await Promise.all([
    IS_WIN ? `${version()} (${release()})` : osName().then((name) => `${name} (kernel ${release()})`),
    runShell(SYSTEM_SCRIPT, { timeoutMs: SCRIPT_TIME }),
    app.models.listLocal(),
  ])
  const processors = cpus()
  const names = models.map(({ id, status }) => (status ? `${id} (${status})` : id))
  return [
    `Host: ${hostname()}  User: ${userName()}`,
    `OS: ${os} ${arch()}`,
    `CPU: ${processors[0]?.model} x${processors.length}`,
    `RAM: ${(freemem() / GB).toFixed(1)} GB free of ${(totalmem() / GB).toFixed(1)} GB`,
    `Uptime: ${(uptime() / HOUR).toFixed(1)} h`,
    out.trim(),
    `Local models: ${names.join(', ') || 'router not running'}`,
  ].join('\n')
}

/** The name that Linux or macOS calls itself by. */
async function osName(): Promise<string> {
  if (IS_MAC) {
    const number = promisify(execFile)('/usr/bin/sw_vers', ['-productVersion'], { timeout: VERSION_TIME })
    return number.then(
      ({ stdout }) => `macOS ${stdout.trim()}`,
      () => 'macOS',
    )
  }
  const facts = await readFile('/etc/os-release', 'utf8').catch(() => '')
  return /^PRETTY_NAME="?([^"\n]*)/m.exec(facts)?.[1] || 'Linux'
}

/** A user id without an account has no name. */
function userName(): string {
  try {
    return userInfo().username
  } catch {
    return process.env.USER ?? ''
  }
}

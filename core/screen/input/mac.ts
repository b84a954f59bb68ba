import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { runProgram, type ShellOptions } from '../../system/platform.ts'
import { accessibilityAdvice, OSASCRIPT } from '../mac-scripts.ts'
import { NAME_ONE } from '../named-window.ts'
import { type InputPlan, PAUSES, releasesOf } from './plan.ts'
import { type Limits, RELEASING, scriptResult } from './script-result.ts'

export async function playOnMac(plan: InputPlan, limits: Limits): Promise<string> {
  const result = await run(plan, limits)
  const steps = releasesOf(plan.steps)
  // macOS keeps a key down when whoever pressed it is gone.
  if (result.code !== 0 && steps.length) await run({ window: '', steps, log: [] }, RELEASING)
  const err = `${result.err.trim()} ${accessibilityAdvice(result.err)}`
  return scriptResult('osascript', { ...result, err })
}

const run = async (plan: InputPlan, options: ShellOptions) =>
  runProgram(OSASCRIPT, ['-l', 'JavaScript', '-'], { ...options, input: await macScript(plan) })

/** What a model wrote enters the script as JSON in ASCII: osascript reads its input in the system's old encoding. */
export async function macScript(plan: InputPlan): Promise<string> {
  const program = await readFile(join(import.meta.dirname, 'play-mac.js'), 'utf8')
  const data = JSON.stringify(plan).replace(
    /[^ -~]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  return `${program}\nplay(${data}, ${PAUSES.raise}, ${JSON.stringify(NAME_ONE)})\n`
}

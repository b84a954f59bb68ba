import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { runPowerShellFile } from '../../pc/shell.ts'
import { NAME_ONE } from '../named-window.ts'
import { type InputPlan, type InputStep, PAUSES, releasesOf } from './plan.ts'
import { type Limits, RELEASING, scriptResult } from './script-result.ts'

export async function playOnWindows(plan: InputPlan, limits: Limits): Promise<string> {
  const result = await runPowerShellFile(await buildInputScript(plan), limits)
  const steps = releasesOf(plan.steps)
  // Windows keeps a key down when whoever pressed it is gone.
  if (result.code !== 0 && steps.length)
    await runPowerShellFile(await buildInputScript({ window: '', steps, log: [] }), RELEASING)
  return scriptResult('PowerShell', result)
}

export async function buildInputScript({ window, steps, log }: InputPlan): Promise<string> {
  const source = await readFile(join(import.meta.dirname, 'VInput.cs'), 'utf8')
  return [
    // By itself PowerShell goes on after a failure, and prints that all was done.
    "$ErrorActionPreference = 'Stop'",
    `Add-Type -TypeDefinition @'\n${source}'@`,
    '$log = @()',
    ...(window ? raise(window) : []),
    ...steps.map(statement),
    ...log.map((line) => `$log += ${literal(line)}`),
    "$log += 'Foreground window: ' + [VInput]::Foreground()",
    '$log -join [Environment]::NewLine',
  ].join('\n')
}

const raise = (window: string) => [
  `$several = [VInput]::Several(${literal(window)})`,
  `if ($several) { ${literal(`Several windows match ${window}: `)} + $several + ${literal(`. ${NAME_ONE}`)}; exit 0 }`,
  `$title = [VInput]::Focus(${literal(window)})`,
  `if (-not $title) { ${literal(`No window matched ${window}. Visible windows: `)} + [VInput]::Titles(); exit 0 }`,
  `$log += 'Brought ''' + $title + ''' to the front'`,
  statement({ op: 'wait', ms: PAUSES.raise }),
]

function statement(step: InputStep): string {
  switch (step.op) {
    case 'key':
      return `[VInput]::Key(${step.key.vk}, $${step.key.ext}, $${!step.down})`
    case 'button':
      return `[VInput]::Button('${step.button}', $${!step.down}, ${step.nx}, ${step.ny})`
    case 'text':
      return `[VInput]::Text(${literal(step.text)})`
    case 'move':
      return `[VInput]::Move(${step.nx}, ${step.ny})`
    case 'scroll':
      return `[VInput]::Scroll(${step.amount})`
    case 'wait':
      return `Start-Sleep -Milliseconds ${step.ms}`
  }
}

/** PowerShell also ends a text at a typographic single quote. */
const literal = (text: string) => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`

/** What can be checked of the Windows side without Windows. */
import { execFileSync } from 'node:child_process'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildInputScript, playOnWindows } from '../../../core/screen/input/windows.ts'
import { fakeProgram } from '../../fakes/program.ts'
import { PATIENCE } from '../../patience.ts'
import { freshFolder } from '../../start.ts'
import { HOSTILE, planOf } from './plans.ts'

const SOURCE = /@'\n(.*?)\n'@/s
const QUOTE = "['\u2018-\u201b]"
/** As PowerShell reads a text in single quotes: any of them ends it, unless another follows. */
const LITERAL = new RegExp(`${QUOTE}((?:${QUOTE}{2}|(?!${QUOTE}).)*)${QUOTE}`, 'gs')

const afterSource = (script: string) => script.slice(script.indexOf('$log = @()'))

test('the C# compiles with the language that Windows PowerShell knows', async () => {
  const folder = await freshFolder()
  const scripts = [
    await buildInputScript(planOf([{ type: 'wait' }])),
    await readFile('core/screen/controls/list-windows.ps1', 'utf8'),
  ]
  const files = scripts.map((_, index) => join(folder, `${index}.cs`))
  for (const [index, file] of files.entries()) await writeFile(file, scripts[index].match(SOURCE)![1])
  // Add-Type takes a warning for an error, and of the libraries beside the first it surely knows only this one.
  const options = [
    '-langversion:5',
    '-noconfig',
    '-r:System.dll',
    '-warnaserror',
    '-target:library',
    `-out:${folder}/all.dll`,
  ]
  execFileSync('mcs', [...options, ...files, 'shell/desktop/capture/Screens.cs'])
})

test('what a model wrote is only ever text in the script', async () => {
  const script = afterSource(
    await buildInputScript(planOf([{ type: 'text', text: HOSTILE }], { window: HOSTILE })),
  )
  const texts = Array.from(script.matchAll(LITERAL), ([, text]) =>
    text.replace(new RegExp(`${QUOTE}(.)`, 'g'), '$1'),
  )
  expect(texts.filter((text) => text.includes('calc'))).toEqual([
    HOSTILE,
    `Several windows match ${HOSTILE}: `,
    HOSTILE,
    `No window matched ${HOSTILE}. Visible windows: `,
    HOSTILE,
  ])
  expect(script.replace(LITERAL, '')).not.toMatch(/calc|odd/)
})

test('the script runs from a file, and after a Stop a second one lets go of every key', async () => {
  const folder = fakeProgram(
    'powershell.exe',
    `const fs = require('node:fs')
    const script = fs.readFileSync(process.argv[process.argv.indexOf('-File') + 1], 'utf8')
    fs.appendFileSync(__dirname + '/played', script.match(/^\\[VInput\\]::.*$/gm).join('\\n') + '\\n--\\n')
    if (script.includes('Milliseconds 2000')) setInterval(() => {}, 1000)
    else console.log('Pressed Up\\r\\n'), console.error('An odd profile')`,
  )
  const played = () => readFile(join(folder, 'played'), 'utf8')
  const stop = new AbortController()
  const limits = { signal: stop.signal, timeoutMs: PATIENCE }
  const stopped = playOnWindows(planOf([{ type: 'key', key: 'Alt+Delete', hold_ms: 2000 }]), limits)
  await expect.poll(played).toContain('--')
  stop.abort()
  await expect(stopped).rejects.toThrow('stopped')
  const releases = '[VInput]::Key(46, $true, $true)\n[VInput]::Key(18, $false, $true)\n--\n'
  expect(await played()).toBe(
    `[VInput]::Key(18, $false, $false)\n[VInput]::Key(46, $true, $false)\n${releases}${releases}`,
  )

  limits.signal = new AbortController().signal
  expect(await playOnWindows(planOf([{ type: 'key', key: 'Up' }]), limits)).toBe(
    'Pressed Up\n(warnings: An odd profile)',
  )
})

import { expect, test } from 'vitest'
import { runPowerShell } from '../../../core/pc/shell.ts'
import { fakeProgram } from '../../fakes/program.ts'

test('a PowerShell command runs from a file, whose errors are words, and is encoded only where files are forbidden', async () => {
  // On Windows a broken command's errors come as words from a file, and as XML from an encoded command.
  const powerShell = (error: string) =>
    fakeProgram(
      'powershell.exe',
      `const [kind, value] = process.argv.slice(-2)
      if (kind === '-EncodedCommand') {
        console.log(Buffer.from(value, 'base64').toString('utf16le').split('\\n').at(-1))
        process.exit(0)
      }
      console.error(${JSON.stringify(error)})
      process.exit(1)`,
    )
  powerShell('boom')
  expect(await runPowerShell('throw "boom"')).toMatchObject({ code: 1, out: '', err: 'boom\n' })
  const unfinished =
    '+ CategoryInfo : ParserError: (:) [], ParentContainsErr\n+ FullyQualifiedErrorId : MissingEnd'
  powerShell(unfinished)
  expect(await runPowerShell('if (1) {')).toMatchObject({ code: 1, err: `${unfinished}\n` })
  for (const kind of ['SecurityError', 'Sicherheitsfehler', 'Erreur de sécurité ']) {
    powerShell(`+ CategoryInfo : ${kind}: (:) [], ParentContainsErr
      orRecordException\n+ FullyQualifiedErrorId : UnauthorizedAccess`)
    expect(await runPowerShell('Get-Date'), kind).toMatchObject({ code: 0, out: 'Get-Date\n' })
  }
})

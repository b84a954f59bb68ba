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
      console.error(${JSON.stringify(error)}.replaceAll('OURS', value))
      process.exit(1)`,
    )
  powerShell('boom')
  expect(await runPowerShell('throw "boom"')).toMatchObject({ code: 1, out: '', err: 'boom\n' })
  const failures = [
    'At OURS:3 char:9\n+ CategoryInfo : ParserError: (:) [], ParentContainsErr\n+ FullyQualifiedErrorId : MissingEnd',
    // A script that the command has started.
    '& : File C:\\a.ps1 cannot be loaded. See about_Execution_Policies\nAt OURS:3 char:1\n+ FullyQualifiedErrorId : UnauthorizedAccess',
    'OURS:3\nLine |\n   3 | & C:\\a.ps1\n     | File C:\\a.ps1 cannot be loaded. See about_Execution_Policies',
    'Remove-Item : OURS is in use.\n+ CategoryInfo : PermissionDenied: [Remove-Item], UnauthorizedAccessException',
  ]
  for (const failure of failures) {
    powerShell(failure)
    expect(await runPowerShell('Get-Date'), failure).toMatchObject({ code: 1, out: '' })
  }
  const refusals = [
    'File OURS cannot be loaded because running scripts is disabled on this system. For more information, see about_Execu\r\ntion_Policies at https:/go.microsoft.com/fwlink/?LinkID=135170.',
    'SecurityError: File OURS cannot be loaded. The file OURS is not digitally signed. See about_Execution_Policies at',
    '\uFFFD OURS\uFFFD https:/go.microsoft.com/fwlink/?LinkID=135170 \uFFFD about_Execution_Policies',
    'Die Datei "OURS" kann nicht geladen werden.\n+ CategoryInfo : Sicherheitsfehler: (:) [], Parent\n+ FullyQualifiedErrorId : UnauthorizedAccess',
  ]
  for (const refusal of refusals) {
    powerShell(refusal)
    expect(await runPowerShell('Get-Date'), refusal).toMatchObject({ code: 0, out: 'Get-Date\n' })
  }
})

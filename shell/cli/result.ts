import { errorText } from '../../common/errors.ts'

export const EXIT = { done: 0, nothingUsable: 1, badInput: 2, noApplication: 3 }

/** How a mode ends. Scripts read `stdout`: nothing but this one line ever goes there. */
export interface CliResult {
  code: number
  stdout?: string
  stderr?: string
}

export const jsonLine = (code: number, content: object): CliResult => ({
  code,
  stdout: JSON.stringify(content),
})

/** Why a file could not be used: the system's code, else the message. */
export const reasonOf = (error: unknown) => (error as NodeJS.ErrnoException).code || errorText(error)

/** Gives the code once the line is out: the end of the process does not wait for a pipe. */
export async function print({ code, stdout, stderr }: CliResult): Promise<number> {
  const [stream, line] = stdout ? [process.stdout, stdout] : [process.stderr, stderr]
  await new Promise((written) => stream.write(`${line}\n`, written))
  return code
}

/** A start that does one job without a window. A value is null when its flag is absent. */
export type CliMode =
  | { mode: 'import-secret'; name: string | null; file: string | null }
  | { mode: 'run-swarm'; spec: string | null; out: string | null }

export function parseCli(argv: string[]): CliMode | undefined {
  const name = flagValue(argv, '--import-secret')
  if (name !== null) return { mode: 'import-secret', name, file: flagValue(argv, '--file') }
  const spec = flagValue(argv, '--run-swarm')
  if (spec !== null) return { mode: 'run-swarm', spec, out: flagValue(argv, '--out') }
}

export const isCliArgv = (argv: string[]) => !!parseCli(argv)

/** Of `--flag value` or `--flag=value`; empty when another flag, or nothing, follows. */
function flagValue(argv: string[], flag: string): string | null {
  const at = argv.findIndex((argument) => argument === flag || argument.startsWith(`${flag}=`))
  if (at < 0) return null
  if (argv[at] !== flag) return argv[at].slice(flag.length + 1)
  const next = argv[at + 1] ?? ''
  return next.startsWith('--') ? '' : next
}

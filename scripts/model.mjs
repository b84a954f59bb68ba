// `npm run model`: the practice model. Whoever tries it first of all has no packages yet, and perhaps an old Node.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { installPackages, ownNode } from './packages.mjs'
import { ROOT } from './run.mjs'

await installPackages()
const model = spawn(ownNode(), [join(ROOT, 'test', 'fakes', 'model-program.ts')], { stdio: 'inherit' })
process.on('SIGTERM', () => model.kill())
model.on('exit', (code) => process.exit(code ?? 0))

// `npm run dev` and `npm run bench`: run a script with all packages, under the Node that the program carries.
import { join } from 'node:path'
import { installPackages, ownNode } from './packages.mjs'
import { ROOT, run } from './run.mjs'

const [script, ...args] = process.argv.slice(2)
await installPackages({ tools: true })
await run(ownNode(), [join(ROOT, 'scripts', script), ...args])

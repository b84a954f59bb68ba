// The running version starts this in the folder of the next, and switches only when it ends with 0. Every
// release that is out there knows it by this name.
import { ownNode } from './packages.mjs'
import { run } from './run.mjs'
import { setUp } from './setup.mjs'

await setUp()
// A version that does not even load could never fetch the one that mends it.
const STAGES = ['./shell/prepare-desktop.ts', './shell/start.ts', './core/app.ts']
await run(ownNode(), [...STAGES.map((file) => `--import=${file}`), '--eval', 'process.exit()'])

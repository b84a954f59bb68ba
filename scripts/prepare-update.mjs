// The running version starts this in the folder of the next, and switches only when it ends with 0. Every
// release that is out there knows it by this name.
import { ownNode, run, setUp } from './setup.mjs'

setUp()
// A version that does not even load could never fetch the one that mends it.
run(ownNode(), ['--import=./shell/start.ts', '--import=./core/app.ts', '--eval', 'process.exit()'])

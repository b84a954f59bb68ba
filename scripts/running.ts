/** Ends with 0 while a copy of the program works on the data folder. One that is just ending is waited for. */
import { claimInstance } from '../shell/instance.ts'
import { readLaunch } from '../shell/launch.ts'

/** The start of a job for the command line opens nothing in the running copy. */
const NOTHING = ['--run-swarm']

const isFirst = await claimInstance(readLaunch([]).dataDir, NOTHING, () => false)
process.exit(isFirst ? 1 : 0)

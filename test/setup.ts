// Runs before every test file.
import './waits.ts'
import { config } from '../core/config.ts'
import { PATIENCE } from './patience.ts'
import { retryWhatDrivesPages } from './retry.ts'

retryWhatDrivesPages()
// No test walks the home folder of whoever runs it.
config.fileIndexDelay = 60 * 60_000
// On a slow machine the list of files is waited for as well: what happens without it has tests of its own.
config.fileIndexHurry = PATIENCE

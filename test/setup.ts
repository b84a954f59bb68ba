// Runs before every test file.
import './waits.ts'
import { config } from '../core/config.ts'
import { retryWhatDrivesPages } from './retry.ts'

retryWhatDrivesPages()
// No test walks the home folder of whoever runs it.
config.fileIndexDelay = 60 * 60_000

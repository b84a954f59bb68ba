// Runs before every test file.
import './waits.ts'
import { retryWhatDrivesPages } from './retry.ts'

retryWhatDrivesPages()

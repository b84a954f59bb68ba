import { appsSections } from '../../slots/settings.ts'
import { Entries } from '../widgets/Entries.tsx'

export const AppsSettings = () => <Entries of={appsSections} />

import { ArrowLeft } from 'lucide-react'
import { IconButton } from '../widgets/buttons.tsx'
import { openAgent } from './commands.ts'

export function BackButton() {
  return (
    <IconButton
      icon={ArrowLeft}
      className="flip"
      label="Back to all agents"
      onClick={() => openAgent(null)}
    />
  )
}

import { LampDesk } from 'lucide-react'

export function Brand() {
  return (
    <span className="frame-brand">
      <LampDesk /> Brennic AI
    </span>
  )
}

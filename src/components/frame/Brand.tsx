import { LampDesk } from 'lucide-react'

export function Brand() {
  return (
    <span className="frame-brand">
      <LampDesk /> <span>Brennic AI</span>
    </span>
  )
}

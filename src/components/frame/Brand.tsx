import { LampDesk } from 'lucide-react'

export function Brand() {
  return (
    <span className="brand">
      <LampDesk /> Brennic AI
    </span>
  )
}

function personInitials(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2)
  return words.map(([first = '']) => first.toUpperCase()).join('') || '?'
}

/** Stands beside the name, so a screen reader passes it by. */
export function Initials({ name }: { name: string }) {
  return (
    <span className="people-initials" aria-hidden>
      {personInitials(name)}
    </span>
  )
}

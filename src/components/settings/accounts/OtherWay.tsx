import type { ReactNode } from 'react'

/** Another way to connect, folded away below the usual one. */
export const OtherWay = ({ title, children }: { title: string; children: ReactNode }) => (
  <details>
    <summary>{title}</summary>
    <div className="pt-3">{children}</div>
  </details>
)

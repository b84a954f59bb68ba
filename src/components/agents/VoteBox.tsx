import type { ComponentProps, ReactNode } from 'react'

interface VoteBoxProps {
  /** The box's accessible name. */
  name: string
  question: string
  hint?: string
  /** A `VoteChoice` each. */
  children: ReactNode
  actions: ReactNode
}

/** What a study asks the person, inside its strip. */
export function VoteBox({ name, question, hint, children, actions }: VoteBoxProps) {
  return (
    <fieldset className="stack agents-vote" aria-label={name}>
      <p>
        <strong>{question}</strong> {hint}
      </p>
      {children}
      <div className="actions">{actions}</div>
    </fieldset>
  )
}

/** A radio button or a checkbox, with its words. */
export function VoteChoice({ children, ...input }: ComponentProps<'input'>) {
  return (
    <label className="agents-vote-choice">
      <input {...input} />
      <span>{children}</span>
    </label>
  )
}

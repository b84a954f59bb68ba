import { Check, Copy } from 'lucide-react'
import type { ReactNode } from 'react'
import { ActionButton } from '../widgets/buttons.tsx'
import { useCopy } from '../widgets/copied.ts'

export interface CodeBlockProps {
  /** Behind the three backticks, as it was written. */
  word: string
  source: string
  /** The code as it is drawn. */
  children: ReactNode
  /** Buttons beside "Copy code". */
  actions?: ReactNode
  /** What comes of them, below the code. */
  below?: ReactNode
}

export function CodeBlock({ word, source, children, actions, below }: CodeBlockProps) {
  const [isCopied, copy] = useCopy()
  return (
    <div className="code">
      <header>
        {word || 'text'}
        <span>
          {actions}
          <ActionButton
            size="sm"
            variant="ghost"
            icon={isCopied ? Check : Copy}
            aria-label="Copy code"
            onClick={() => copy(source)}
          >
            {isCopied ? 'Copied' : 'Copy code'}
          </ActionButton>
        </span>
      </header>
      <pre>{children}</pre>
      {below}
    </div>
  )
}

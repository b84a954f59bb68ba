import { Check, Copy } from 'lucide-react'
import { asDocument } from '../reply/as-document.tsx'
import { IconButton } from '../widgets/buttons.tsx'
import { useCopy } from '../widgets/use-copy.ts'

interface CopyButtonProps {
  label: string
  text: string
  /** Letters and mails get the headings and tables of the text, not its signs. */
  isMarkdown?: boolean
}

export function CopyButton({ label, text, isMarkdown }: CopyButtonProps) {
  const [isCopied, copy] = useCopy()
  const icon = isCopied ? Check : Copy
  const copyAll = () => copy(text, isMarkdown ? asDocument(text).innerHTML : undefined)
  return <IconButton icon={icon} label={label} disabled={!text} onClick={copyAll} />
}
